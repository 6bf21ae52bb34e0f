/*
 * Lets the user choose what a community, or one of its channels, notifies them about, and mute it
 * for a while. The settings are loaded, and a draft lies over them so that a choice shows before
 * the service has answered. Each choice and each mute goes through one function, which queues its
 * request behind the former one, reads the settings again and only then gives the draft up.
 * Whether a channel is given decides which pair of requests is used and which fields the form
 * offers.
 */
import type {
  ChannelNotificationOverride,
  CommunityNotificationSettings,
  MuteFields,
} from '@nadri/api-client';
import { BellOff } from 'lucide-react';
import { useCallback, useRef, useState } from 'react';
import { useDraft } from '../../core/forms/use-draft';
import { useLoaded } from '../../core/forms/use-loaded';
import { serverNow } from '../../core/server-clock';
import { userErrorMessage } from '../../core/user-error-message';
import { Button } from '../../ui/button';
import { CheckField } from '../../ui/check-field';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import { Notice } from '../../ui/notice';
import { RadioGroup } from '../../ui/radio-group';
import { LoadingText } from '../../ui/skeleton';
import { fullChannelName } from '../channel-order';
import { useCommunities, useMutes } from '../communities-context';
import type { CommunityDialogProps } from '../community-dialog';
import styles from './administration.module.css';
import { useToldFailure } from './use-saving';

const MINUTE_MS = 60_000;
const MODE_LABEL = 'Какие сообщения уведомлять';

const modes = [
  { value: 'all', label: 'Все сообщения' },
  { value: 'mentions', label: 'Только упоминания' },
  { value: 'nothing', label: 'Ничего' },
] as const;
/**
 * A channel has the community to inherit from. The community itself has nothing above it here, so
 * its form offers the plain modes.
 */
const channelModes = [{ value: 'inherit', label: 'Наследовать настройки сообщества' }, ...modes] as const;

const muteDurations = [
  { label: '15 минут', ms: 15 * MINUTE_MS },
  { label: '1 час', ms: 60 * MINUTE_MS },
  { label: '8 часов', ms: 8 * 60 * MINUTE_MS },
  { label: '24 часа', ms: 24 * 60 * MINUTE_MS },
];

/**
 * One shape for both kinds of settings. The mode may be 'inherit' for a channel, and null means
 * that none of the options is marked.
 */
interface Settings {
  mode: ChannelNotificationOverride['mode'] | null;
  suppressMassMentions: boolean;
  suppressRoleMentions: boolean;
  muted: boolean;
}

/**
 * Stands in the draft until something is loaded. It is also laid under a channel's override, whose
 * own fields win, so that the form finds each field it reads.
 */
const UNKNOWN: Settings = {
  mode: null,
  suppressMassMentions: false,
  suppressRoleMentions: false,
  muted: false,
};

/** Of the community, or of one of its channels. What is chosen here takes effect at once. */
export function NotificationsDialog({ community, dialog, onClose }: CommunityDialogProps<'notifications'>) {
  const { api, mutes } = useCommunities();
  const { id: communityId } = community;
  const { channel } = dialog;
  // Undefined when the dialog is about the whole community. Loading, muting and the choice of the
  // form all turn on this.
  const channelId = channel?.id;
  const load = useCallback(async (): Promise<Settings> => {
    if (!channelId) return (await api.getNotificationSettings(communityId)).settings;
    const { override } = await api.getChannelNotificationSettings(communityId, channelId);
    return { ...UNKNOWN, ...override };
  }, [api, communityId, channelId]);
  // Read again with every change, whichever window made it.
  const { value: settings, error: loadError, reload } = useLoaded(load, useMutes(communityId));
  const { fields, edit, saved } = useDraft(settings ?? UNKNOWN);
  const [error, setError] = useState<string | null>(null);
  // The end of the queue of saves. It is a ref, since nothing on the page shows it and a new save
  // must see it at once, without waiting for a render.
  const lastSave = useRef<Promise<unknown>>(Promise.resolve());
  const tellFailure = useToldFailure(communityId, 'Не удалось изменить уведомления');

  /** Shown at once; the stored values return after a failure. */
  const change = async (shown: Partial<Settings>, save: () => Promise<unknown>) => {
    // A mute passes an empty object here, so it shows only when the settings have been read again.
    edit(shown);
    setError(null);
    // One after the other: on a bad network an older choice could arrive last.
    const saving = lastSave.current.then(() => tellFailure(save));
    // The queue itself must not fail: the next save is chained with then, and after a rejected
    // promise it would be skipped without being sent. The error still reaches the await below
    // through `saving`.
    lastSave.current = saving.catch(() => {});
    try {
      await saving;
      // Passes the change on to whatever else shows mutes. It is not awaited, as the dialog reads
      // its own settings again just below.
      void mutes.changed(communityId, channelId);
      // Until they have been read again, the old values would return.
      if (!(await reload())) return;
    } catch (failure) {
      setError(userErrorMessage(failure));
    }
    // Reached in two ways: after a successful reading, when the loaded values already hold the
    // choice, and after a failed save, when the former values are to show again. If only the
    // reading failed, the function has returned before, and the draft keeps the choice that was
    // saved.
    saved(shown);
  };
  // The same object is shown and sent, so the names of the draft's fields must be those of the
  // request. The mute fields are excluded by the type, because they go through `mute`.
  const changeCommunity = (changes: Partial<Omit<CommunityNotificationSettings, keyof MuteFields>>) =>
    void change(changes, () => api.updateNotificationSettings(communityId, changes));
  // Takes both mute fields together, so that a new mute replaces the former kind: 15 minutes sends
  // a time 900,000 ms ahead with muteIndefinitely false, "До включения" sends null with true, and
  // switching on again sends null with false.
  const mute = (end: Omit<MuteFields, 'muted'>) =>
    void change({}, () =>
      channelId
        ? api.updateChannelNotificationSettings(communityId, channelId, end)
        : api.updateNotificationSettings(communityId, end),
    );
  // By the service's clock: with one that is behind, the mute would be over already.
  const muteFor = (ms: number) =>
    mute({ mutedUntil: new Date(serverNow() + ms).toISOString(), muteIndefinitely: false });
  // Loading text and the load error appear only while there are no settings at all. Once they have
  // been read, the form stays, and a failed save is told inside it.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent>
        <DialogHeader title="Настройки уведомлений">
          {channel ? `#${fullChannelName(community, channel)}` : community.name}. Глобальные настройки Nadri
          не изменятся.
        </DialogHeader>
        {!settings && !loadError && <LoadingText>Загрузка</LoadingText>}
        {!settings && loadError && <Notice tone="error" title={loadError} onRetry={reload} />}
        {settings && (
          <div className={styles.form}>
            {channelId ? (
              <RadioGroup
                label={MODE_LABEL}
                value={fields.mode}
                options={channelModes}
                onChange={(mode) =>
                  void change({ mode }, () =>
                    api.updateChannelNotificationSettings(communityId, channelId, { mode }),
                  )
                }
              />
            ) : (
              <>
                <RadioGroup
                  label={MODE_LABEL}
                  value={fields.mode === 'inherit' ? null : fields.mode}
                  options={modes}
                  onChange={(mode) => changeCommunity({ mode })}
                />
                <div className={styles.mutes}>
                  <CheckField
                    checked={fields.suppressMassMentions}
                    onChange={(suppressMassMentions) => changeCommunity({ suppressMassMentions })}
                  >
                    Отключить @everyone и @here
                  </CheckField>
                  <CheckField
                    checked={fields.suppressRoleMentions}
                    onChange={(suppressRoleMentions) => changeCommunity({ suppressRoleMentions })}
                  >
                    Отключить упоминания ролей
                  </CheckField>
                </div>
              </>
            )}
            <div className={styles.mutes}>
              <span className={styles.label}>Временное отключение</span>
              <div>
                {muteDurations.map(({ label, ms }) => (
                  <Button key={label} small onClick={() => muteFor(ms)}>
                    {label}
                  </Button>
                ))}
                <Button small onClick={() => mute({ mutedUntil: null, muteIndefinitely: true })}>
                  До включения
                </Button>
              </div>
            </div>
            {error && <Notice tone="error" title={error} />}
          </div>
        )}
        <DialogFooter>
          {settings?.muted ? (
            <Button onClick={() => mute({ mutedUntil: null, muteIndefinitely: false })}>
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
