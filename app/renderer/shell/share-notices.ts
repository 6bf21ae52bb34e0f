/*
 * Shows a notice when somebody starts to share a screen in the voice channel the user is connected
 * to, and takes them to the stream when they click it. The two halves meet only in the notice: the
 * click brings back the ids of community, channel and user, perhaps much later. So the click asks
 * the service again about rights and sharers, unless the stage is already in that channel. Both
 * subscriptions last from `start` until its returned function is called.
 */
import { ApiError, type CommunitiesClient } from '@nadri/api-client';
import type { StreamNotificationTarget } from '../../src/bridge/types';
import type { VoicePresence } from '../communities/voice-presence';
import type { AccountPart } from '../core/account-part';
import { userErrorMessage } from '../core/user-error-message';
import type { PlatformAdapter } from '../platform/platform';
import type { Stage } from '../voice/stage/stage';
import { type ScreenShareStartedNotice, SHARE_IS_OVER } from '../voice/voice-channel';
import type { Navigation } from './window/navigation';

interface ShareNoticesServices {
  readonly stage: Stage;
  readonly voice: Pick<VoicePresence, 'state'>;
  readonly navigation: Pick<Navigation, 'state' | 'showError'>;
  readonly communitiesApi: Pick<CommunitiesClient, 'getCommunity' | 'getVoiceAccess'>;
  readonly platform: Pick<PlatformAdapter, 'showNotification' | 'onNotificationOpenStream'>;
}

const NO_ACCESS = 'Нет доступа к голосовому каналу или трансляции';

/** Tells the user that somebody in their voice channel shares a screen, and leads there. */
export class ShareNotices implements AccountPart {
  constructor(private readonly services: ShareNoticesServices) {}

  start(): () => void {
    const { stage, platform } = this.services;
    const stops = [
      stage.voice.subscribeScreenShareStarted((notice) => this.announce(notice)),
      platform.onNotificationOpenStream((target) => void this.open(target)),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }

  private async open(target: StreamNotificationTarget): Promise<void> {
    const { stage, navigation } = this.services;
    const { communityId, channelId, userId } = target;
    const obstacle = stage.isIn(channelId) ? null : await this.obstacleTo(target);
    if (obstacle) navigation.showError(obstacle);
    else await stage.watch({ communityId, id: channelId }, userId);
  }

  /** The notice may be old: nobody enters a channel, and is heard there, for what they can't see. */
  private async obstacleTo(target: StreamNotificationTarget): Promise<string | null> {
    const { communitiesApi } = this.services;
    const { communityId, channelId, userId } = target;
    try {
      const { community } = await communitiesApi.getCommunity(communityId);
      // A channel that is gone, or has no list of permissions, counts as one without rights.
      const rights = community.channels.find(({ id }) => id === channelId)?.effectivePermissions ?? [];
      if (!rights.includes('VIEW_CHANNEL') || !rights.includes('CONNECT_VOICE')) return NO_ACCESS;
      const { activeScreenShareUserIds } = await communitiesApi.getVoiceAccess(channelId);
      // Only a list without the sharer means the end: ['vera'] gives SHARE_IS_OVER for 'oleg',
      // while no list at all is no obstacle.
      return activeScreenShareUserIds?.includes(userId) === false ? SHARE_IS_OVER : null;
    } catch (error) {
      // 403 and 404 read as missing access; a lost network or another failure says nothing about
      // rights and gets its own message.
      const isRefused = error instanceof ApiError && (error.status === 403 || error.status === 404);
      return isRefused ? NO_ACCESS : userErrorMessage(error);
    }
  }

  private announce({ channelId, publicationId, userId }: ScreenShareStartedNotice): void {
    const { stage, voice, platform } = this.services;
    const { connection } = stage.voice.state.getState();
    const person = voice.state.getState().people[channelId]?.find((one) => one.userId === userId);
    // Without a connection `connection?.channelId` is undefined and the notice is dropped, so
    // `connection` is there below. Somebody not in the channel's presence has no name to show and
    // is passed over.
    if (!person || connection?.channelId !== channelId || this.isWatched(channelId, userId)) return;
    const { communityId } = connection;
    void platform.showNotification({
      communityId,
      channelId,
      userId,
      publicationId,
      title: 'Nadri',
      body: `Пользователь ${person.displayName} начал трансляцию`,
      kind: 'stream',
    });
  }

  /**
   * Every condition has to hold. A visible window without the focus still gets the notice, and so
   * does one whose large stream is the same person's but not a screen.
   */
  private isWatched(channelId: string, userId: string): boolean {
    const { stage, navigation } = this.services;
    const stream = stage.largeStream;
    return (
      document.visibilityState === 'visible' &&
      document.hasFocus() &&
      navigation.state.getState().activeWorkspace === 'community' &&
      stage.state.getState().channelId === channelId &&
      stream?.source === 'screen' &&
      stream.userId === userId
    );
  }
}
