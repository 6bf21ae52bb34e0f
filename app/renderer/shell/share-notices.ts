import type { CommunitiesClient } from '@nadri/api-client';
import type { StreamNotificationTarget } from '../../src/bridge/types';
import type { VoicePresence } from '../communities/voice-presence';
import type { AccountPart } from '../core/account-part';
import type { PlatformAdapter } from '../platform/platform';
import type { Stage } from '../voice/stage/stage';
import type { ScreenShareStartedNotice } from '../voice/voice-channel';
import type { Navigation } from './window/navigation';

interface ShareNoticesServices {
  readonly stage: Stage;
  readonly voice: Pick<VoicePresence, 'state'>;
  readonly navigation: Pick<Navigation, 'state' | 'showError'>;
  readonly communitiesApi: Pick<CommunitiesClient, 'getCommunity'>;
  readonly platform: Pick<PlatformAdapter, 'showNotification' | 'onNotificationOpenStream'>;
}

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

  /** The notice may be old: nobody leaves their channel for one that is closed to them. */
  private async open({ communityId, channelId, userId }: StreamNotificationTarget): Promise<void> {
    const { stage, navigation } = this.services;
    if (stage.isIn(channelId) || (await this.mayEnter(communityId, channelId))) {
      await stage.watch({ communityId, id: channelId }, userId);
    } else {
      navigation.showError('Нет доступа к голосовому каналу или трансляции');
    }
  }

  private async mayEnter(communityId: string, channelId: string): Promise<boolean> {
    try {
      const { community } = await this.services.communitiesApi.getCommunity(communityId);
      const rights = community.channels.find(({ id }) => id === channelId)?.effectivePermissions ?? [];
      return rights.includes('VIEW_CHANNEL') && rights.includes('CONNECT_VOICE');
    } catch {
      return false;
    }
  }

  private announce({ channelId, publicationId, userId }: ScreenShareStartedNotice): void {
    const { stage, voice, platform } = this.services;
    const { connection } = stage.voice.state.getState();
    const person = voice.state.getState().people[channelId]?.find((one) => one.userId === userId);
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
