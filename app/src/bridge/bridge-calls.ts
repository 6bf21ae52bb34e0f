import type { PageBridge } from '@nadri/desktop-platform/page-bridge';
import type {
  Answer,
  ArgumentsGiven,
  ChannelOfKind,
  EventName,
  EventPayload,
  EventTo,
  WindowKind,
} from './contract';

/** The page's side of the contract: the platform's bridge with the channels' own types. */
export interface BridgeCalls<Kind extends WindowKind> {
  request<Name extends ChannelOfKind<'request'>>(
    channel: Name,
    ...args: ArgumentsGiven<Name>
  ): Promise<Answer<Name>>;
  send<Name extends ChannelOfKind<'one-way'>>(channel: Name, ...args: ArgumentsGiven<Name>): void;
  call<Name extends ChannelOfKind<'synchronous'>>(channel: Name, ...args: ArgumentsGiven<Name>): Answer<Name>;
  /** Subscribes to a host event; the returned function removes exactly this listener. */
  on<Name extends EventTo<Kind>>(event: Name, listener: (...payload: EventPayload<Name>) => void): () => void;
}

export function bridgeCalls<Kind extends WindowKind>(bridge: PageBridge): BridgeCalls<Kind> {
  return {
    request: (channel, ...args) => bridge.invoke(channel, ...args) as never,
    send: (channel, ...args) => bridge.send(channel, ...args),
    call: (channel, ...args) => bridge.sendSync(channel, ...args) as never,
    on: <Name extends EventName>(event: Name, listener: (...payload: EventPayload<Name>) => void) =>
      bridge.on(event, listener as (...args: unknown[]) => void),
  };
}
