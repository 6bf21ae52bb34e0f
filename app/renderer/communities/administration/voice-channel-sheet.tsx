/*
 * Offers two ways into a voice channel: joining the call or opening its chat. Both buttons close
 * the sheet and then hand the community's and the channel's id to the page actions.
 */
import { usePageActions } from '../../core/page-actions';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogHeader } from '../../ui/dialog';
import { fullChannelName } from '../channel-order';
import type { CommunityDialogProps } from '../community-dialog';
import { useJoinButton } from '../voice-controls';
import styles from './administration.module.css';

/** On a phone: whether to join a voice channel or only to read it. */
export function VoiceChannelSheet({ community, dialog, onClose }: CommunityDialogProps<'voice-channel'>) {
  const { joinVoice, openChannel } = usePageActions();
  const { id } = dialog.channel;
  // Looked up anew on each render, so a new name shows at once. It is undefined when the community
  // no longer has the channel: the title then falls back on the channel that the dialog was opened
  // with, and joining is disabled.
  const channel = community.channels.find((one) => one.id === id);
  const { isConnected, isDisabled } = useJoinButton(channel ?? dialog.channel);
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent>
        <DialogHeader title={fullChannelName(community, channel ?? dialog.channel)}>
          Подключитесь к разговору или откройте чат канала без подключения к голосу.
        </DialogHeader>
        <div className={styles.form}>
          <Button
            look="primary"
            disabled={!channel || isConnected || isDisabled}
            onClick={() => {
              // The id comes from the dialog's own data, so it is still at hand after closing.
              onClose();
              joinVoice(community.id, id);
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
