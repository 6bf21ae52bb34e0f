import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { CommunitiesContext } from '../communities-context';
import { ModerationDialog } from './moderation-dialog';

const HOUR = 3_600_000;

// The clock entry lives on globalThis, which neither cleanup nor restoreAllMocks resets, so it
// would leak into the next test.
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  Reflect.deleteProperty(globalThis, '__nadriDeviceProofClocks');
});

function openBan(communities: object) {
  return render(
    <CommunitiesContext value={communities as never}>
      <ModerationDialog
        community={{ id: 'club', name: 'Клуб' } as never}
        moderation={{ action: 'ban', member: { userId: 'gleb', displayName: 'Глеб' } as never }}
        onClose={() => {}}
      />
    </CommunitiesContext>,
  );
}

it('bans for an hour although the clock of the moderator is three hours behind', async () => {
  const now = Date.now();
  const localTime = now - 3 * HOUR;
  // If it is 12:00 for the service, this page believes 09:00. An hour added to that gives 10:00, a
  // ban that is already over.
  vi.spyOn(Date, 'now').mockReturnValue(localTime);
  // As the page knows it from each response of the service; only https addresses count otherwise.
  const serviceClock = new Map([['', { serverTime: now, observedAt: performance.now(), localTime }]]);
  Object.assign(globalThis, { __nadriDeviceProofClocks: serviceClock });
  const banMember = vi.fn(async (_community: string, _user: string, _ban: { expiresAt: string }) => {});
  const communities = { api: { banMember }, membersChanged: () => {} };
  openBan(communities);
  await userEvent.click(await screen.findByRole('combobox'));
  await userEvent.click(await screen.findByRole('option', { name: '1 час' }));
  await userEvent.click(screen.getByRole('button', { name: 'Заблокировать' }));
  // Measured from the true time. The bounds allow 59 minutes 59 seconds to 61 minutes, which
  // leaves room for the time the clicks take.
  const left = Date.parse(banMember.mock.calls[0]![2].expiresAt) - now;
  expect(left).toBeGreaterThan(HOUR - 1000);
  expect(left).toBeLessThan(HOUR + 60_000);
});

it('tells somebody who has closed the dialog that the ban has failed', async () => {
  // Keeps the promise's reject, so the test can let the request fail after the unmount and not
  // before.
  let refuse = (_: Error) => {};
  const banMember = () =>
    new Promise((_, reject) => {
      refuse = reject;
    });
  const fail = vi.fn();
  const page = openBan({ api: { banMember }, fail });
  await userEvent.click(await screen.findByRole('button', { name: 'Заблокировать' }));
  page.unmount();
  refuse(new Error('Offline'));
  await vi.waitFor(() =>
    expect(fail).toHaveBeenCalledWith('club', 'Не удалось заблокировать участника', expect.anything()),
  );
});
