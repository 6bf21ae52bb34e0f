/*
 * Passes changes between the navigation, the communities and the stage. Requests and layout
 * changes from the navigation reach the communities; the channel selected there goes back to the
 * navigation as a chat to show, unless its stage is open. The subscriptions can set each other
 * off, so they act only on real changes or report the current state anew.
 */
import { type Communities, openChannelOf, openCommunityOf } from '../communities/communities';
import type { AccountPart } from '../core/account-part';
import { OPEN_COMMUNITY_CHANNEL } from '../messages/mention-text';
import type { Stage } from '../voice/stage/stage';
import type { Navigation } from './window/navigation';

/** Keeps the window's place, the open channel and its stage together. */
export class CommunityPlace implements AccountPart {
  constructor(
    private readonly navigation: Navigation,
    private readonly communities: Communities,
    private readonly stage: Pick<Stage, 'state' | 'show'>,
    /** Where a channel named in a message is clicked. */
    private readonly events: Pick<EventTarget, 'addEventListener' | 'removeEventListener'>,
  ) {}

  start(): () => void {
    const { navigation, communities, stage, events } = this;
    const openNamed = (event: Event) => {
      const channelId = (event as CustomEvent<{ channelId?: string } | null>).detail?.channelId;
      const { records, selectedCommunityId } = communities.state.getState();
      const community = selectedCommunityId ? records[selectedCommunityId] : undefined;
      // Only a channel of the selected community is opened; an unknown id, or an event without
      // detail, does nothing.
      if (community?.channels.some(({ id }) => id === channelId)) {
        navigation.openChannel(community.id, channelId);
      }
    };
    const showChannel = () => {
      const state = communities.state.getState();
      const chatId = openChannelOf(state)?.chatId ?? null;
      const community = openCommunityOf(state);
      // A new channel's record comes after its id.
      const channelId = state.selectedChannelIds[state.selectedCommunityId ?? ''];
      const isCommunityDue = !state.loaded || state.selectedCommunityId !== null;
      // Tells the navigation whether to hold the channel's place while there is no chat. With a
      // community's record, a selected channel id is enough; without one, the community must be
      // loading or selected, and loading must not have failed.
      const isExpected = community ? !!channelId : isCommunityDue && !state.loadError;
      const stageId = stage.state.getState().channelId;
      // A stage belongs to the selected channel, so choosing another one closes it.
      if (stageId && stageId !== channelId) stage.show(null);
      // On the stage nobody reads the channel's messages.
      navigation.showChannelChat(stageId === channelId ? null : chatId, isExpected);
    };
    const stops = [
      communities.state.subscribe(showChannel),
      stage.state.subscribe(({ channelId }, before) => channelId !== before.channelId && showChannel()),
      navigation.state.subscribe((state, before) => {
        const { requestedChannel, layout, compactPane } = state;
        // Compared by identity, so a new request counts even if it names the same channel as the
        // last.
        if (requestedChannel && requestedChannel !== before.requestedChannel) {
          communities.open(requestedChannel.communityId, requestedChannel.channelId);
        }
        if (state.activeWorkspace !== before.activeWorkspace) showChannel();
        // On a phone a channel is closed by leaving it.
        const isList = layout === 'phone' && compactPane === 'list';
        // Both layout and pane are compared, because shrinking a wide window to a phone while its
        // pane is the list also closes the channel. Staying on the list doesn't close it again.
        const wasList = before.layout === 'phone' && before.compactPane === 'list';
        if (isList && !wasList) communities.closeChannel();
        // There is room for a channel again.
        if (layout !== 'phone' && before.layout === 'phone') communities.reload();
      }),
    ];
    events.addEventListener(OPEN_COMMUNITY_CHANNEL, openNamed);
    // Subscriptions tell only of later changes, so the present state is passed on once here.
    showChannel();
    return () => {
      for (const stop of stops) stop();
      events.removeEventListener(OPEN_COMMUNITY_CHANNEL, openNamed);
    };
  }
}
