import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { OfflineContext } from '../../core/offline-context';
import { PageActionsContext } from '../../core/page-actions';
import { Relationships } from '../../people/relationships';
import { RelationshipsContext } from '../../people/relationships-context';
import { PartnerGate } from './partner-gate';

afterEach(cleanup);

test('the reason typed for a request outlasts a short outage', async () => {
  const relationship = { counterpartUserId: 'ilya', canMessage: false, canSendRequest: true, requests: [] };
  const relationships = new Relationships({
    chatsApi: { getConversationRelationshipState: async () => relationship },
    usersApi: { checkContact: async () => ({ status: null }) },
  } as never);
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
  const reason = () => screen.getByLabelText<HTMLTextAreaElement>('Причина запроса');
  fireEvent.click(await screen.findByRole('button', { name: 'Отправить запрос' }));
  fireEvent.change(reason(), { target: { value: 'Мы вместе учились в школе' } });
  act(() => rerender(page('offline')));
  act(() => rerender(page(null)));
  if (!screen.queryByRole('dialog'))
    fireEvent.click(screen.getByRole('button', { name: 'Отправить запрос' }));
  expect(reason().value).toBe('Мы вместе учились в школе');
});
