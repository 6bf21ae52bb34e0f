import { type Communities, openChannelOf, openCommunityOf } from '../communities/communities';
import type { AccountPart } from '../core/account-part';
import { OPEN_COMMUNITY_CHANNEL } from '../messages/mention-text';
import type { Navigation } from './window/navigation';

/** Keeps the window's place and the open channel together. */
export class CommunityPlace implements AccountPart {
  constructor(
    private readonly navigation: Navigation,
    private readonly communities: Communities,
    /** Where a channel named in a message is clicked. */
    private readonly events: Pick<EventTarget, 'addEventListener' | 'removeEventListener'>,
  ) {}

  start(): () => void {
    const { navigation, communities, events } = this;
    const openNamed = (event: Event) => {
      const channelId = (event as CustomEvent<{ channelId?: string } | null>).detail?.channelId;
      const { records, selectedCommunityId } = communities.state.getState();
      const community = selectedCommunityId ? records[selectedCommunityId] : undefined;
      if (community?.channels.some(({ id }) => id === channelId)) {
        navigation.openChannel(community.id, channelId);
      }
    };
    const showChannel = () => {
      const state = communities.state.getState();
      const chatId = openChannelOf(state)?.chatId ?? null;
      const community = openCommunityOf(state);
      // A new channel's record comes after its id.
      const isExpected = community ? !!state.selectedChannelIds[community.id] : !state.loadError;
      navigation.showChannelChat(chatId, isExpected);
    };
    const stops = [
      communities.state.subscribe(showChannel),
      navigation.state.subscribe((state, before) => {
        const { requestedChannel, layout, compactPane } = state;
        if (requestedChannel && requestedChannel !== before.requestedChannel) {
          communities.open(requestedChannel.communityId, requestedChannel.channelId);
        }
        // On a phone a channel is closed by leaving it.
        const isList = layout === 'phone' && compactPane === 'list';
        const wasList = before.layout === 'phone' && before.compactPane === 'list';
        if (isList && !wasList) communities.closeChannel();
      }),
    ];
    events.addEventListener(OPEN_COMMUNITY_CHANNEL, openNamed);
    showChannel();
    return () => {
      for (const stop of stops) stop();
      events.removeEventListener(OPEN_COMMUNITY_CHANNEL, openNamed);
    };
  }
}
