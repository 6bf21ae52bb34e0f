import type { PlatformMessages, PlatformWindow } from '@nadri/desktop-platform/platform';
import {
  type Answer,
  type ArgumentsReceived,
  type Channel,
  type ChannelAnsweringState,
  type ChannelName,
  type ChannelOfKind,
  channels,
  type Refusal,
  type WindowKind,
} from './bridge/contract';

type Handled<Name extends ChannelName> =
  Name extends ChannelOfKind<'request'> ? Answer<Name> | Promise<Answer<Name>> : Answer<Name>;

/** One handler for each channel. The window that called comes after the channel's own arguments. */
export type ChannelHandlers = {
  [Name in ChannelName]: (...args: [...ArgumentsReceived<Name>, PlatformWindow]) => Handled<Name>;
};

/** What a refused call is told where the current state is the answer. */
export type CurrentStates = { [Name in ChannelAnsweringState]: () => Answer<Name> };

export interface CallerChecks {
  isWindow(kind: WindowKind, window: PlatformWindow): boolean;
  hasSession(): boolean;
}

/** Registers every channel of the contract; a handler runs only for a permitted caller with sound arguments. */
export function registerChannels(
  messages: PlatformMessages,
  callers: CallerChecks,
  handlers: ChannelHandlers,
  currentStates: CurrentStates,
): void {
  for (const [name, channel] of Object.entries(channels) as [ChannelName, Channel][]) {
    const handler = handlers[name] as (...args: unknown[]) => unknown;
    const expected = channel.arguments ?? [];

    const refuse = (refusal: Refusal = { answer: null }) => {
      if (refusal === 'current-state') return currentStates[name as ChannelAnsweringState]();
      if ('error' in refusal) throw new Error(refusal.error);
      return refusal.answer;
    };
    const answer = (sender: PlatformWindow, ...args: unknown[]) => {
      const isPermitted =
        callers.isWindow(channel.from ?? 'main', sender) && (!channel.needsSession || callers.hasSession());
      if (!isPermitted) return refuse(channel.refused);
      if (!expected.every((argument, index) => argument.accepts(args[index]))) {
        return refuse(channel.malformed ?? channel.refused);
      }
      return handler(...expected.map((_, index) => args[index]), sender);
    };

    if (channel.kind === 'request') messages.handle(name, answer);
    else if (channel.kind === 'synchronous') messages.onSync(name, answer);
    else messages.on(name, answer);
  }
}
