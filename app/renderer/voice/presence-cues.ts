import type { VoiceChannelPresence } from '../core/realtime-events';

/** Notices who comes into the user's channel and who leaves it. */
export class VoicePresenceTracker {
  private channelId: string | null = null;
  private userIds: ReadonlySet<string> = new Set();

  /** What is seen next is nothing new. */
  reset(): void {
    this.channelId = null;
  }

  update(
    { channelId, participants }: VoiceChannelPresence,
    ownUserId: string,
  ): { hasJoined: boolean; hasLeft: boolean } {
    const known = this.userIds;
    const isKnown = this.channelId === channelId;
    const userIds = new Set(participants.map(({ userId }) => userId));
    this.channelId = channelId;
    this.userIds = userIds;
    return {
      // Somebody whose connection was only interrupted has been there all the time.
      hasJoined:
        isKnown &&
        participants.some(
          ({ userId, reconnecting }) => !reconnecting && userId !== ownUserId && !known.has(userId),
        ),
      hasLeft: isKnown && [...known].some((userId) => userId !== ownUserId && !userIds.has(userId)),
    };
  }
}
