import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Message } from '../../content/message';
import { playDice } from '../../testing/play-dice';
import { PlayedChat, PlayedWindow } from './testing/played-open-chat';

beforeEach(() => {
  vi.useFakeTimers();
  for (const name of ['warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** The user in two windows and the others do what they might, as the dice fall. */
async function play(seed: number, isProtected: boolean) {
  const roll = playDice(seed);
  const any = <Item>(items: readonly Item[]) => items[roll(items.length)]!;
  const chat = new PlayedChat(isProtected);
  const windows = [new PlayedWindow(chat, roll), new PlayedWindow(chat, roll)];
  for (const window of windows) {
    void window.played.list.refresh();
    window.look();
  }
  await pause(60_000);

  type Steps = Record<string, (window: PlayedWindow, message: Message) => void>;
  const around: Steps = {
    write: () => chat.write(),
    changeTheirs(_, { id }) {
      if (!chat.find(id).deletedAt) chat.change(any(['edit', 'edit', 'delete', 'pin', 'unpin']), id);
    },
    // For the sake of another chat.
    readList: ({ played }) => void played.list.refresh(),
    leaveOrComeBack(window) {
      if (!window.conversation.isShown) return window.look();
      window.lookAway();
      // Who has left isn't told that a reaction has failed.
      for (const key of window.wishes.keys()) if (!key.startsWith('delete')) window.wishes.delete(key);
    },
    changeNetwork: (window) => window.connect(window.network === 'bad' ? any(['cut', 'deaf']) : 'bad'),
  };
  const inChat: Steps = {
    react(window, { id, reactions = [] }) {
      // Each window has its own: of two clicks at the same time, either may be the last.
      const emoji = window === windows[0] ? '🔥' : '👍';
      const isWanted = !reactions.some((one) => one.emoji === emoji);
      const isThere = () => !!chat.find(id).reactionUsers?.[emoji] === isWanted;
      window.wishes.set(`${emoji} ${id}`, () => !!chat.find(id).deletedAt || isThere());
      void window.conversation.toggleReaction(id, emoji);
    },
    delete({ wishes, conversation }, { id }) {
      wishes.set(`delete ${id}`, () => !!chat.find(id).deletedAt);
      void conversation.deleteMessages([id]);
    },
    pin: ({ conversation }, { id }) => void conversation.togglePin(id),
    select: ({ conversation }, { id }) => conversation.toggleSelection(id),
    jump: ({ conversation }) => void conversation.jumpTo(any(chat.rows).messageId),
    scrollBack: ({ conversation }) => void conversation.loadOlder(),
    fillGap({ conversation }) {
      const [gap] = conversation.state.getState().historyGaps;
      if (gap) void conversation.fillGap(gap, roll(2) === 0);
    },
  };
  const done: string[] = [];
  for (let count = 0; count < 30; count += 1) {
    const [place, ms] = [roll(2), any([0, 60, 700, 3_000])];
    const window = windows[place]!;
    const steps = window.conversation.isShown ? { ...around, ...inChat } : around;
    const name = any([...Object.keys(steps), 'write']);
    const { messages } = window.conversation.state.getState();
    const message = any(messages.filter(({ isDeleted }) => !isDeleted).slice(roll(4) ? -3 : -40));
    if (!message) continue;
    done.push(`${name} ${place} ${message.id} ${ms}`);
    steps[name]!(window, message);
    await pause(ms);
  }
  for (const window of windows) {
    if (window.network === 'bad') window.network = 'good';
    else window.connect('good');
    if (!window.conversation.isShown) window.look();
  }
  await pause(600_000);
  for (const { stop } of windows) stop();
  return { done, chat, windows };
}

type Line = Pick<Message, 'id' | 'text' | 'isDeleted' | 'reactions'>;

const lineOf = ({ id, text, isDeleted, reactions = [] }: Line) =>
  isDeleted ? `${id} deleted` : [id, text, ...reactions.map(({ emoji }) => emoji).sort()].join(' ');

/*
 * Once all is quiet, both windows show the chat as the service has it, without holes but those that they offer to fill. They
 * have its pins, no badge, and no selected message that is gone. Nothing says that it is still working, or that messages
 * are missing. What the user did has happened, or they were told that it failed.
 */
test.each(['plain', 'protected'])(
  'whatever happens in an open %s chat, its windows show it in the end as it is',
  async (kind) => {
    const isProtected = kind === 'protected';
    for (let seed = 1; seed <= 20; seed += 1) {
      const { done, chat, windows } = await play(seed, isProtected);
      for (const { conversation, played, told, wishes } of windows) {
        const { messages, historyGaps, ...state } = conversation.state.getState();
        const oldest = messages[0]!.createdAt;
        const isMissing = ({ createdAt }: { createdAt: string }) =>
          createdAt < oldest ||
          historyGaps.some(({ before, until }) => createdAt > until && createdAt < before);
        const real = chat.rows.filter((one) => !isMissing(one)).map((one) => chat.recordOf(one));
        // Of a plain chat, an outage hides what changes farther back.
        const linesOf = (lines: readonly Line[]) =>
          lines.map((line, place) => (isProtected || place >= lines.length - 50 ? lineOf(line) : line.id));
        const shown = {
          lines: linesOf(messages),
          pins: state.pinnedMessages.map(({ messageId }) => messageId).sort(),
          badge: played.list.find('chat')?.unreadCount,
          selected: state.selectedMessageIds.filter((id) => conversation.find(id)?.isDeleted !== false),
          working: [
            state.messagesLoading,
            state.loadingOlderHistory,
            state.pinBusyMessageId,
            state.jumpTargetMessageId,
          ],
          failures: [state.messagesError, state.backgroundHistoryError],
          missing: told.filter((title) => title.startsWith('Часть новых сообщений')),
          untold: told.length > 0 ? [] : [...wishes].flatMap(([wish, isThere]) => (isThere() ? [] : wish)),
        };
        expect({ seed, done, ...shown }).toEqual({
          seed,
          done,
          lines: linesOf(real as Line[]),
          pins: chat.pins.sort(),
          badge: 0,
          selected: [],
          working: [false, false, null, null],
          failures: [null, null],
          missing: [],
          untold: [],
        });
      }
    }
  },
);
