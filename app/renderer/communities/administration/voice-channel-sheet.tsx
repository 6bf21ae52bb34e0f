import { usePageActions } from '../../core/page-actions';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogHeader } from '../../ui/dialog';
import type { CommunityDialogProps } from '../community-dialog';
import { VOICE_IS_MISSING } from '../community-texts';
import styles from './administration.module.css';

/** On a phone: whether to join a voice channel or only to read it. */
export function VoiceChannelSheet({ community, dialog, onClose }: CommunityDialogProps<'voice-channel'>) {
  const { joinVoice, openChannel } = usePageActions();
  const { id, name } = dialog.channel;
  const channel = community.channels.find((one) => one.id === id);
  const mayConnect = channel?.effectivePermissions.includes('CONNECT_VOICE');
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent>
        <DialogHeader title={channel?.name ?? name}>
          {joinVoice
            ? 'Подключитесь к разговору или откройте чат канала без подключения к голосу.'
            : VOICE_IS_MISSING}
        </DialogHeader>
        <div className={styles.form}>
          <Button
            look="primary"
            disabled={!joinVoice || !mayConnect}
            onClick={() => {
              onClose();
              joinVoice?.(community.id, id);
            }}
          >
            Подключиться
          </Button>
          <Button
            onClick={() => {
              onClose();
              openChannel(community.id, id);
            }}
          >
            Открыть чат
          </Button>
        </div>
      </DialogContent>
    </Dialog>
  );
}
