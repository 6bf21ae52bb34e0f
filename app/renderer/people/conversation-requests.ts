import type { ContactStatus, ConversationRelationship, ConversationRequest } from '@nadri/api-client';

export function latestConversationRequest(
  relationship: ConversationRelationship | undefined,
): ConversationRequest | undefined {
  const [first, ...others] = relationship?.requests ?? [];
  return others.reduce(
    (latest, request) =>
      latest && Date.parse(request.createdAt) > Date.parse(latest.createdAt) ? request : latest,
    first,
  );
}

export function isOutgoingRequestRejected(relationship: ConversationRelationship | undefined): boolean {
  const latest = latestConversationRequest(relationship);
  return latest?.direction === 'outgoing' && latest.status === 'rejected';
}

/** A request stands between the two, or has to: nobody may write before it is accepted. */
export function isConversationBlocked(relationship: ConversationRelationship): boolean {
  return !relationship.canMessage || latestConversationRequest(relationship)?.status === 'pending';
}

/** Nothing has been decided about this person. */
export function needsContactPrompt(contactStatus: ContactStatus | undefined): boolean {
  return contactStatus === null;
}
