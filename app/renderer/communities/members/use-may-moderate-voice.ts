/*
 * Tells a component whether the signed-in user may moderate one voice participant, worked out from
 * the communities state: with no open community the answer is false, and an unselected channel
 * counts as having no members.
 */
import { useSignedIn } from '../../core/account-context';
import { openCommunityOf } from '../communities';
import { useCommunitiesState } from '../communities-context';
import { canModerateVoiceParticipant } from './members';

/** By rank alone, among those who may view the open channel. */
export function useMayModerateVoice(userId: string): boolean {
  const { user } = useSignedIn();
  return useCommunitiesState((state) => {
    const community = openCommunityOf(state);
    if (!community) return false;
    const members = state.channelMembers[state.selectedChannelIds[community.id] ?? ''] ?? [];
    return canModerateVoiceParticipant(community, members, user.id, userId);
  });
}
