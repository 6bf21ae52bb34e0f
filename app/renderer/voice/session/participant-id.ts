const SESSION_SUFFIX = /\.[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/i;

/** The person behind a participant of a media room: each of their voice sessions has an identity of its own. */
export function participantUserId({
  identity,
  metadata,
}: {
  readonly identity: string;
  readonly metadata?: string | undefined;
}): string {
  try {
    const userId: unknown = JSON.parse(metadata ?? '')?.userId;
    if (typeof userId === 'string' && userId) return userId;
  } catch {
    // The identity says it as well.
  }
  return identity.replace(SESSION_SUFFIX, '');
}
