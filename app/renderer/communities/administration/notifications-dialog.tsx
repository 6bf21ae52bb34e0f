import type { CommunitiesClient } from '@nadri/api-client';
import { BellOff } from 'lucide-react';
import { useCallback } from 'react';
import { useAction } from '../../core/forms/use-action';
import { useDraft } from '../../core/forms/use-draft';
import { useLoaded } from '../../core/forms/use-loaded';
import { Button } from '../../ui/button';
import { CheckField } from '../../ui/check-field';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import { Notice } from '../../ui/notice';
import { RadioGroup } from '../../ui/radio-group';
import { LoadingText } from '../../ui/skeleton';
import { useCommunities, useMutes } from '../communities-context';
import type { CommunityDialogProps } from '../community-dialog';
import styles from './administration.module.css';

const MINUTE_MS = 60_000;

const modes = [
  { value: 'all', label: 'Все сообщения' },
  { value: 'mentions', label: 'Только упоминания' },
  { value: 'nothing', label: 'Ничего' },
] as const;
const channelModes = [{ value: 'inherit', label: 'Наследовать настройки сообщества' }, ...modes] as const;

const muteDurations = [
  { label: '15 минут', ms: 15 * MINUTE_MS },
  { label: '1 час', ms: 60 * MINUTE_MS },
  { label: '8 часов', ms: 8 * 60 * MINUTE_MS },
  { label: '24 часа', ms: 24 * 60 * MINUTE_MS },
];

const UNKNOWN = { mode: null, suppressMassMentions: false, suppressRoleMentions: false, muted: false };

type Changes = Parameters<CommunitiesClient['updateNotificationSettings']>[1];
type ChannelChanges = Parameters<CommunitiesClient['updateChannelNotificationSettings']>[2];

/** Of the community, or of one of its channels. What is chosen here takes effect at once. */
export function NotificationsDialog({ community, dialog, onClose }: CommunityDialogProps<'notifications'>) {
  const { api } = useCommunities();
  const { id: communityId } = community;
  const { channel } = dialog;
  const channelId = channel?.id;
  // Read again with every change, whichever window made it.
  const mutes = useMutes(communityId);
  const load = useCallback(async () => {
    if (!channelId) return (await api.getNotificationSettings(communityId)).settings;
    const { override } = await api.getChannelNotificationSettings(communityId, channelId);
    return { ...UNKNOWN, ...override };
  }, [api, communityId, channelId]);
  const { value: settings, error: loadError, reload } = useLoaded(load, mutes);
  const { fields, edit, reset } = useDraft(settings ?? UNKNOWN);
  const { busy, error, run } = useAction();

  /** Shown at once; the stored values return after a failure. */
  const change = async (changes: Changes | ChannelChanges) => {
    if (busy) return;
    const { mode, suppressMassMentions, suppressRoleMentions } = changes as Changes;
    edit({
      ...(mode && { mode }),
      ...(suppressMassMentions !== undefined && { suppressMassMentions }),
      ...(suppressRoleMentions !== undefined && { suppressRoleMentions }),
    });
    await run(async () => {
      if (channelId) await api.updateChannelNotificationSettings(communityId, channelId, changes);
      else await api.updateNotificationSettings(communityId, changes as Changes);
      await reload();
    });
    reset();
  };
  const mute = (ms: number) =>
    change({ mutedUntil: new Date(Date.now() + ms).toISOString(), muteIndefinitely: false });
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent>
        <DialogHeader title="Настройки уведомлений">
          {channel ? `#${channel.name}` : community.name}. Глобальные настройки Nadri не изменятся.
        </DialogHeader>
        {!settings && !loadError && <LoadingText>Загрузка</LoadingText>}
        {!settings && loadError && <Notice tone="error" title={loadError} onRetry={reload} />}
        {settings && (
          <div className={styles.form}>
            <RadioGroup
              label="Какие сообщения уведомлять"
              value={fields.mode}
              options={channel ? channelModes : modes}
              onChange={(mode) => void change({ mode })}
            />
            {!channel && (
              <div className={styles.mutes}>
                <CheckField
                  checked={fields.suppressMassMentions}
                  onChange={(suppressMassMentions) => void change({ suppressMassMentions })}
                >
                  Отключить @everyone и @here
                </CheckField>
                <CheckField
                  checked={fields.suppressRoleMentions}
                  onChange={(suppressRoleMentions) => void change({ suppressRoleMentions })}
                >
                  Отключить упоминания ролей
                </CheckField>
              </div>
            )}
            <div className={styles.mutes}>
              <span className={styles.label}>Временное отключение</span>
              <div>
                {muteDurations.map(({ label, ms }) => (
                  <Button key={label} small onClick={() => void mute(ms)}>
                    {label}
                  </Button>
                ))}
                <Button small onClick={() => void change({ mutedUntil: null, muteIndefinitely: true })}>
                  До включения
                </Button>
              </div>
            </div>
            {error && <Notice tone="error" title={error} />}
          </div>
        )}
        <DialogFooter>
          {settings?.muted ? (
            <Button onClick={() => void change({ mutedUntil: null, muteIndefinitely: false })}>
              Включить уведомления
            </Button>
          ) : (
            settings && (
              <span className={styles.muteHint}>
                <BellOff size={15} aria-hidden="true" /> Можно отключить на время
              </span>
            )
          )}
          <Button look="primary" onClick={onClose}>
            Готово
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
