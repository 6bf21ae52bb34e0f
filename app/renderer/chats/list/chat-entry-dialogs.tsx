/*
 * Holds the two dialogs that a chat's menu can lead to: one picks how long to mute, the other
 * confirms a deletion. Both are controlled from outside: a chat id opens them, and `onClose` asks
 * the owner to set it back to null.
 */
import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import { ConfirmDialog } from '../../ui/alert-dialog';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import { RadioGroup } from '../../ui/radio-group';
import { useChats } from '../chats';
import { muteDurationOptions } from './muting';

interface ChatDialogProps {
  /** Null while the dialog is closed. */
  chatId: string | null;
  onClose: () => void;
}

/**
 * Radio values are strings, so the hours are converted here and turned back with `Number` on
 * confirmation.
 */
const durations = muteDurationOptions.map(({ hours, label }) => ({ value: String(hours), label }));

export function MuteDialog({ chatId, onClose }: ChatDialogProps) {
  const { list } = useChats();
  // Lives in the component rather than in the dialog's content, so a choice survives closing for
  // as long as this stays mounted.
  const [hours, setHours] = useState(durations[0]!.value);
  // A one-time read without a subscription: the title is looked up again only when the dialog
  // renders.
  const title = list.state.getState().chats.find(({ id }) => id === chatId)?.title;
  return (
    <Dialog open={chatId !== null} onOpenChange={(open) => !open && onClose()}>
      <DialogContent mobilePresentation="form">
        <DialogHeader title="Выключить уведомления">
          {title ? `Чат «${title}»` : 'Выберите длительность.'}
        </DialogHeader>
        <RadioGroup label="Длительность" value={hours} options={durations} onChange={setHours} />
        <DialogFooter>
          <Button look="quiet" onClick={onClose}>
            Отмена
          </Button>
          <Button
            look="primary"
            onClick={() => {
              // Closes without waiting for the request. `chatId` still holds the value of this
              // render, so the line below is unaffected by the owner's reset.
              onClose();
              if (chatId) void list.mute(chatId, { hours: Number(hours) });
            }}
          >
            Готово
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/**
 * `onConfirm` hands back the promise of the deletion, so a rejection reaches the confirm dialog
 * instead of being lost here.
 */
export function DeleteChatDialog({ chatId, onClose }: ChatDialogProps) {
  const { list } = useChats();
  return (
    <ConfirmDialog
      open={chatId !== null}
      danger
      icon={<Trash2 size={20} />}
      title="Если удалить чат, история переписки будет навсегда потеряна. Удалить чат?"
      confirmLabel="Удалить"
      onConfirm={() => chatId && list.deleteChat(chatId)}
      onClose={onClose}
    />
  );
}
