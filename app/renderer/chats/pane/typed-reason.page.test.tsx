/*
 * Checks how long the reason typed for a conversation request is kept: through an outage and a
 * failed attempt, but not beyond a request that did reach the service. A real `Relationships` runs
 * on a fake service, whose array of requests the tests can change. `typeReason` leaves the form
 * open and filled in, and the tests go on from there.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { OfflineContext } from '../../core/offline-context';
import { PageActionsContext } from '../../core/page-actions';
import { Relationships } from '../../people/relationships';
import { RelationshipsContext } from '../../people/relationships-context';
import { PartnerGate } from './partner-gate';

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

const REASON = 'Мы вместе учились в школе';

/** Somebody types why they want to write to Ilya, who accepts messages from contacts only. */
async function typeReason() {
  // Plays the memory of the service; the tests change it to answer differently at the next
  // refresh.
  const requests: object[] = [];
  const relationships = new Relationships({
    chatsApi: {
      // A new array for each answer, so that a later push doesn't alter one already given. The
      // entries themselves are shared.
      getConversationRelationshipState: async () => ({
        ...{ counterpartUserId: 'ilya', canMessage: false, requests: [...requests] },
        canSendRequest: true,
      }),
      // Stores the request before failing, which is how a lost answer looks: the service has it,
      // the client sees an error.
      createConversationRequest: async () => {
        const createdAt = new Date().toISOString();
        requests.push({ id: 'request', direction: 'outgoing', status: 'pending', createdAt });
        throw new TypeError('Failed to fetch');
      },
    },
    usersApi: { checkContact: async () => ({ status: null }) },
  } as never);
  // While offline, `PartnerGate` renders its children in place of the form. The form is therefore
  // unmounted, and the reason has to survive outside it, with the same `relationships` in use
  // throughout.
  const page = (offline: 'offline' | null) => (
    <OfflineContext value={offline}>
      <PageActionsContext value={{ focusTextField() {} } as never}>
        <RelationshipsContext value={relationships}>
          <PartnerGate partnerId="ilya">Сообщения</PartnerGate>
        </RelationshipsContext>
      </PageActionsContext>
    </OfflineContext>
  );
  const { rerender } = render(page(null));
  const ask = async () => fireEvent.click(await screen.findByRole('button', { name: 'Отправить запрос' }));
  const field = () => screen.getByLabelText<HTMLTextAreaElement>('Причина запроса');
  await ask();
  fireEvent.change(field(), { target: { value: REASON } });
  return {
    relationships,
    requests,
    ask,
    field,
    show: (...state: Parameters<typeof page>) => rerender(page(...state)),
  };
}

test('the reason typed for a request outlasts a short outage', async () => {
  const { ask, field, show } = await typeReason();
  show('offline');
  show(null);
  await ask();
  expect(field().value).toBe(REASON);
});

test('the reason of a request whose answer was lost does not come back for the next one', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { relationships, requests, ask, field } = await typeReason();
  fireEvent.click(screen.getByRole('button', { name: 'Отправить' }));
  await screen.findByText('Не удалось отправить запрос');
  expect(field().value).toBe(REASON);
  // Now the client learns of the pending request, and the dialog has to go.
  await act(() => relationships.refresh('ilya'));
  expect(screen.queryByRole('dialog')).toBeNull();
  // A rejected request makes room for another one, whose field must start empty.
  Object.assign(requests[0]!, { status: 'rejected' });
  await act(() => relationships.refresh('ilya'));
  expect(screen.queryByRole('dialog')).toBeNull();
  await ask();
  expect(field().value).toBe('');
});
