/*
 * Signs in while the keyring is closed and opens it on the second dialog. The session is thus
 * saved twice, first without a key and then with one, and the later token change asks nothing.
 */
import { expect, it, vi } from 'vitest';
import { askForKeyring } from './await-keyring';
import { StoredSessionKeeper } from './stored-session';

it('keeps a sign-in once the user has opened the keyring', async () => {
  let isOpen = false;
  const secretStore = { isEncryptionAvailable: () => isOpen, ready: vi.fn(async () => {}) };
  const message = vi.fn(async () => {
    // The running call already counts, so the first answer leaves the keyring closed.
    isOpen = message.mock.calls.length === 2;
    return { button: 0 };
  });
  const stored: boolean[] = [];
  const storage = { save: () => stored.push(isOpen) };
  const session = new StoredSessionKeeper(storage as never, secretStore, () =>
    askForKeyring({ secretStore, dialogs: { message } } as never, null),
  );
  session.persist({ accessToken: 'a', refreshToken: 'r' });
  await vi.waitFor(() => expect(stored).toEqual([false, true]));
  session.persist({ accessToken: 'b', refreshToken: 'r' });
  expect(message).toHaveBeenCalledTimes(2);
});
