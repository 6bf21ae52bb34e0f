/*
 * Tests UpdateNotice against a fake platform whose updater events are sent by hand. hear plays a
 * series of states with rising revisions, and seen reduces the store to the shown stage or
 * "closed", so a test reads as events in, visible result out.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { DesktopUpdateState } from '../../../src/bridge/types';
import { UpdateNotice } from './update-notice';

type Change = Partial<DesktopUpdateState>;

let revision: number;
let notify: (state: DesktopUpdateState) => void;
let notice: UpdateNotice;
const platform = {
  getUpdateState: vi.fn(),
  // Keeps the latest listener, so after a second start the events go through that one.
  onUpdateState: (listener: typeof notify) => {
    notify = listener;
    return () => {};
  },
  downloadUpdate: vi.fn(async () => state({})),
  dismissPostUpdateSummary: vi.fn(),
  reportUpdateUiDelivered: vi.fn(),
};

/**
 * Stamps the revision at the moment of the call, which lets a test build a state first and deliver
 * it after newer ones.
 */
const state = (change: Change): DesktopUpdateState => ({
  stage: 'idle',
  currentVersion: '1.3.12',
  revision,
  ...change,
});
function hear(...changes: Change[]) {
  for (const change of changes) {
    revision += 1;
    notify(state(change));
  }
}
const seen = () => {
  const { open, shown } = notice.state.getState();
  return open ? shown.stage : 'closed';
};

beforeEach(() => {
  vi.clearAllMocks();
  revision = 0;
  // The first query stays unanswered, so only events move the notice unless a test supplies its
  // own answer.
  platform.getUpdateState.mockReturnValue(new Promise(() => {}));
  notice = new UpdateNotice(platform);
  notice.start();
});

const available: Change = { stage: 'available', availableVersion: '1.4.0' };

it.each<[string, Change[], string]>([
  ['an update', [available], 'available'],
  ['an update that is not to be shown', [{ ...available, notificationSuppressed: true }], 'closed'],
  ['a check that runs over an open notice', [available, { stage: 'checking' }], 'available'],
  ['a check that fails over it', [available, { stage: 'checking' }, { stage: 'error' }], 'available'],
  ['a check that finds the update gone', [available, { stage: 'not-available' }], 'closed'],
  ['a failed check', [{ stage: 'error' }], 'closed'],
])('%s', (_, changes, expected) => {
  hear(...changes);
  expect(seen()).toBe(expected);
});

it('shows a failed download, but no later checks that fail', () => {
  hear(available);
  notice.download();
  hear({ stage: 'downloading' });
  notice.close();
  expect(seen()).toBe('downloading');
  hear({ stage: 'error', message: 'Диск заполнен' });
  expect(seen()).toBe('error');
  notice.close();
  hear({ stage: 'checking' }, { stage: 'error' });
  expect(seen()).toBe('closed');
});

it('downloads after the check that was running when it was asked', async () => {
  // The check is running when the download is asked for, and the platform's reply says so.
  hear(available, { stage: 'checking' });
  platform.downloadUpdate.mockResolvedValueOnce(state({ stage: 'checking' }));
  notice.download();
  await Promise.resolve();
  // The first result repeats the download and the second must not: one call by hand and one
  // repeated make two.
  hear(available, available);
  expect(platform.downloadUpdate).toHaveBeenCalledTimes(2);
});

it('ignores a state that is older than the last event', async () => {
  let resolveState = (_: DesktopUpdateState) => {};
  platform.getUpdateState.mockReturnValue(
    new Promise((resolve) => {
      resolveState = resolve;
    }),
  );
  notice.start();
  // Built with revision 0, while the event that follows carries 1, so the late answer has to lose.
  const old = state({});
  hear(available);
  resolveState(old);
  await Promise.resolve();
  expect(seen()).toBe('available');
  expect(platform.reportUpdateUiDelivered.mock.calls).toEqual([['available', '1.4.0']]);
});

it('forgets what was new once it has been read, and then offers the next update', async () => {
  const postUpdateSummary = { fromVersion: '1.3.10', toVersion: '1.3.12', releases: [] };
  hear({ ...available, postUpdateSummary });
  platform.dismissPostUpdateSummary.mockImplementation(async () => {
    // The reply needs a newer revision than the summary's, as a real change of state would have.
    revision += 1;
    return state(available);
  });
  notice.close();
  expect(seen()).toBe('closed');
  await vi.waitFor(() => expect(seen()).toBe('available'));
  expect(notice.state.getState().shown.postUpdateSummary).toBeUndefined();
});
