/*
 * Tests the notification dialog of a channel on a real Communities object whose API client is a
 * proxy over a table of answers. Changes are written to a stored record and read back from it, so
 * the tests can compare what the service holds, what the mute list says and which radio button is
 * chosen. The community is opened and loaded before the dialog is rendered. Some tests replace the
 * promise that answers wait for, which lets them decide when a change arrives or fails.
 */
import type { ChannelNotificationOverride, CommunitiesClient } from '@nadri/api-client';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Communities } from '../communities';
import { CommunitiesContext } from '../communities-context';
import { quietPage } from '../testing/quiet-page';
import { CommunityDialogs } from './community-dialogs';

const MINUTE_MS = 60_000;

const plans = { id: 'plans', communityId: 'club', name: 'планы', type: 'text' };
const jokes = { ...plans, id: 'jokes', name: 'шутки' };
const muted = { mode: 'inherit', muted: true, mutedUntil: null, muteIndefinitely: true } as const;

/**
 * The service's side of the settings, by channel id. Both channels start muted without an end.
 */
let stored: Record<string, ChannelNotificationOverride>;
let channels: object[];
/** Answers to changes wait for it. */
let answering: Promise<void>;
let communities: Communities;

beforeEach(async () => {
  stored = { plans: muted, jokes: muted };
  channels = [plans, jokes];
  answering = Promise.resolve();
  const answers: Partial<Record<keyof CommunitiesClient, (...details: never[]) => unknown>> = {
    getCommunities: () => ({ communities: [{ id: 'club' }] }),
    getCommunity: () => ({ community: { id: 'club', name: 'Клуб', channels, categories: [] } }),
    getPinnedChannels: () => ({ channelIds: [] }),
    getChannelMembers: () => ({ members: [] }),
    getRoles: () => ({ roles: [] }),
    getNotificationSettings: () => ({ settings: { ...muted, muted: false } }),
    getChannelNotificationSettings: (_: string, id: string) => ({ override: stored[id] }),
    updateChannelNotificationSettings: async (_: string, id: string, changes: object) => {
      // A call waits for the promise that was set when it came in; replacing the variable later
      // affects only later calls.
      await answering;
      // Read after the wait, so a change is merged into what is stored when it arrives, not when
      // it was sent.
      const next = { ...stored[id]!, ...changes };
      // Derives the flag as the tests expect it from the service: no end date and no indefinite
      // mute give false, an end date alone gives true.
      stored[id] = { ...next, muted: next.muteIndefinitely || next.mutedUntil !== null };
    },
  };
  communities = new Communities({
    userId: 'anna',
    communitiesApi: new Proxy({} as CommunitiesClient, {
      // Gives an async function for whatever method is asked for; one without an entry in the
      // table resolves to undefined. The clone keeps the code under test from sharing objects with
      // the stored record.
      get:
        (_, name: keyof CommunitiesClient) =>
        async (...details: never[]) =>
          structuredClone(await answers[name]?.(...details)),
    }),
    ...quietPage,
  });
  communities.open('club');
  await communities.refresh('club');
  render(
    <CommunitiesContext value={communities}>
      <CommunityDialogs dialog={{ kind: 'notifications', channel: plans as never }} onClose={() => {}} />
    </CommunitiesContext>,
  );
  // The settings arrive after the first render, so the tests may click only once the radio buttons
  // are there.
  await screen.findByRole('radiogroup', { name: 'Какие сообщения уведомлять' });
});
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  // The clock test leaves this global behind, and its shifted time would otherwise carry over into
  // later tests.
  Reflect.deleteProperty(globalThis, '__nadriDeviceProofClocks');
});

const press = (name: string) => act(async () => fireEvent.click(screen.getByRole('button', { name })));
const choose = (name: string) => act(async () => fireEvent.click(screen.getByRole('radio', { name })));
const isChosen = (name: string) => screen.queryByRole('radio', { name, checked: true }) !== null;

it('frees a single channel that was muted on another device, and the list follows at once', async () => {
  const mutedIds = () => [...(communities.mutes.state.getState()['club']?.channelIds ?? [])];
  expect(mutedIds()).toEqual(['plans', 'jokes']);
  expect(screen.getByText('#планы. Глобальные настройки Nadri не изменятся.')).toBeTruthy();
  expect(isChosen('Наследовать настройки сообщества')).toBe(true);
  expect(screen.queryByRole('checkbox')).toBeNull();
  await press('Включить уведомления');
  expect(mutedIds()).toEqual(['jokes']);
  await press('До включения');
  expect(mutedIds()).toEqual(['plans', 'jokes']);
});

it('loses no choice that is made before the one before it has arrived', async () => {
  let answer = () => {};
  answering = new Promise((resolve) => {
    answer = resolve;
  });
  await choose('Ничего');
  await press('Включить уведомления');
  await choose('Только упоминания');
  // Up to here no change has been answered. Afterwards both the last mode and the unmuting in
  // between must have survived.
  await act(async () => answer());
  expect(stored['plans']).toMatchObject({ mode: 'mentions', muted: false });
  expect(isChosen('Только упоминания')).toBe(true);
});

it('keeps the last choice although the one before it reaches the service late', async () => {
  let arrive = () => {};
  answering = new Promise((resolve) => {
    arrive = resolve;
  });
  await choose('Ничего');
  // Calls from here on are not held up, while the first one still waits for its own promise and so
  // arrives last.
  answering = Promise.resolve();
  await choose('Все сообщения');
  await act(async () => arrive());
  expect(stored['plans']).toMatchObject({ mode: 'all' });
  expect(isChosen('Все сообщения')).toBe(true);
});

it('tells somebody who has closed the dialog that their choice could not be saved', async () => {
  let fail = () => {};
  answering = new Promise((_, reject) => {
    fail = () => reject(new Error('Offline'));
  });
  await choose('Ничего');
  // Unmounts the dialog before the request fails, so the message can only be found in the state of
  // the communities.
  cleanup();
  fail();
  await vi.waitFor(() =>
    expect(communities.state.getState().actionError?.title).toBe('Не удалось изменить уведомления'),
  );
});

it('shows a choice that was saved although the settings can not be read again', async () => {
  let saved: object | null = null;
  // Reading works until the first write and throws afterwards. The update reads the old settings
  // before it writes, so it succeeds, and only a later reading fails.
  Object.defineProperty(stored, 'plans', {
    get: () => (saved ? expect.fail('Offline') : muted),
    set: (settings) => {
      saved = settings;
    },
  });
  await choose('Ничего');
  expect(saved).toMatchObject({ mode: 'nothing' });
  expect(isChosen('Ничего')).toBe(true);
});

it.each([-3, 3])('mutes for 15 minutes although the clock of the computer is %i hours off', async (hours) => {
  // Both channels start muted, so this makes sure that the mute checked at the end comes from the
  // 15 minute button.
  await press('Включить уведомления');
  const now = Date.now();
  const localTime = now + hours * 60 * MINUTE_MS;
  vi.spyOn(Date, 'now').mockReturnValue(localTime);
  // Pairs the true time with the wrong local one at the same moment, from which the offset can be
  // worked out.
  const serviceClock = new Map([['', { serverTime: now, observedAt: performance.now(), localTime }]]);
  Object.assign(globalThis, { __nadriDeviceProofClocks: serviceClock });
  await press('15 минут');
  // Measured against the true time. An end reckoned from the local clock would lie 180 minutes
  // off, at -165 or 195 minutes instead of 15.
  const left = Date.parse(stored['plans']!.mutedUntil!) - now;
  expect(left).toBeGreaterThanOrEqual(15 * MINUTE_MS);
  expect(left).toBeLessThan(16 * MINUTE_MS);
  expect(communities.mutes.state.getState()['club']?.channelIds).toContain('plans');
});

it('closes when somebody deletes its channel', async () => {
  // The answer for the community reads this variable at each call, so the next refresh brings a
  // list without the dialog's channel.
  channels = [jokes];
  await act(() => communities.refresh('club'));
  expect(screen.queryByRole('dialog')).toBeNull();
});
