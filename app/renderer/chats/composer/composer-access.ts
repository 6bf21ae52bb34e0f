import type {
  CommunityChannel,
  ContactStatus,
  ConversationRelationship,
  ConversationRequest,
} from '@nadri/api-client';

/** The newest request between two people; the first of several at the same moment. */
export function latestConversationRequest(
  relationship: Pick<ConversationRelationship, 'requests'> | null | undefined,
): ConversationRequest | undefined {
  return relationship?.requests.reduce<ConversationRequest | undefined>(
    (latest, request) =>
      latest && Date.parse(latest.createdAt) >= Date.parse(request.createdAt) ? latest : request,
    undefined,
  );
}

export function isOutgoingRequestRejected(
  relationship: ConversationRelationship | null | undefined,
): boolean {
  const latest = latestConversationRequest(relationship);
  return latest?.direction === 'outgoing' && latest.status === 'rejected';
}

export interface DirectComposerGate {
  composerAllowed: boolean;
  /** What stands between the two people is shown. */
  showGate: boolean;
  /** It is still being asked for. */
  unknown: boolean;
}

export function directComposerGate({
  directUserId,
  relationship,
  loading,
  error,
}: {
  directUserId: string | null | undefined;
  relationship: ConversationRelationship | null | undefined;
  loading: boolean;
  error: unknown;
}): DirectComposerGate {
  if (!directUserId) return { composerAllowed: true, showGate: false, unknown: false };
  if (loading && !relationship) return { composerAllowed: true, showGate: false, unknown: true };
  const isOpen = !!relationship?.canMessage && latestConversationRequest(relationship)?.status !== 'pending';
  return { composerAllowed: isOpen, showGate: !!error || !isOpen, unknown: false };
}

type Channel = Pick<CommunityChannel, 'type' | 'effectivePermissions'>;

/** Without a channel the chat is no part of a community. */
export function channelSendPermission(
  channel: Pick<Channel, 'effectivePermissions'> | undefined,
  blocked: boolean,
): { permitted: boolean; ready: boolean } {
  const permitted = !channel || channel.effectivePermissions.includes('SEND_MESSAGES');
  return { permitted, ready: permitted && !blocked };
}

export function composerMediaAbilities(channel: Pick<Channel, 'type'> | undefined) {
  return { canAttachFiles: true, canRecordVoiceMessage: !channel || channel.type === 'voice' };
}

/** Nobody has decided yet whether this person is a contact. */
export const needsContactPrompt = (status: ContactStatus | undefined): boolean => status === null;
