/*
 * Starts the application twice on one installation and checks that the encrypted chat state
 * written in the first run can be read in the second. The first run is killed rather than closed,
 * so whatever was answered before must already be stored.
 */
import { afterAll, expect, test } from 'vitest';
import { Installation } from '../support/application';

const userId = '00000000-0000-4000-8000-000000000001';
const chatId = '00000000-0000-4000-8000-000000000002';

const installation = new Installation();
/** The core runs as it does for users. */
const environment = { NADRI_TEST_CORE_MODULE: '' };
afterAll(() => installation.remove());

test('the page’s protected state outlives the application, even one that is killed', async () => {
  const first = await installation.start({ environment });
  const identity = await first.api('invokeCrypto', userId, 'identity');
  const group = await first.api('invokeCrypto', userId, 'create_group', { chatId, identity: identity.id });
  const message = { chatId, textSource: 'Привет', contentFormat: 'plain' };
  const saved = await first.api('invokeCrypto', userId, 'save_initial_send', message);
  first.kill();
  // The second start uses the same data, so the first process has to be gone.
  await first.ended;

  const second = await installation.start({ environment });
  expect(await second.api('invokeCrypto', userId, 'identity')).toEqual(identity);
  expect(await second.api('invokeCrypto', userId, 'get_initial_send', { chatId })).toEqual(saved);
  const checkpoint = await second.api('invokeCrypto', userId, 'get_checkpoint', { chatId });
  expect(checkpoint.groupId).toBe(group.groupId);
  // No commit with this id is pending; the refusal has to reach the page with its message.
  const refused = second.api('invokeCrypto', userId, 'ack_commit', { clientEventId: 'none' });
  await expect(refused).rejects.toThrow('Pending Commit mismatch');
});
