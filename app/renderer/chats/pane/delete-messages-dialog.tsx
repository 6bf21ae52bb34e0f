/*
 * Asks for confirmation before messages are deleted, and is open exactly while messageIds isn't
 * empty. It keeps no flag of its own, so the owner closes it by passing an empty list.
 */
import { Trash2 } from 'lucide-react';
import { useRef } from 'react';
import { ConfirmDialog } from '../../ui/alert-dialog';

interface DeleteMessagesDialogProps {
  /** None while the dialog is closed. */
  messageIds: readonly string[];
  onDelete: (messageIds: readonly string[]) => Promise<unknown>;
  onClose: () => void;
}

export function DeleteMessagesDialog({ messageIds, onDelete, onClose }: DeleteMessagesDialogProps) {
  // Its words stay while it fades out.
  const shownCount = useRef(1);
  // Skipped when the list empties: after three messages the title still says 3 instead of turning
  // singular.
  if (messageIds.length > 0) shownCount.current = messageIds.length;
  const isOne = shownCount.current === 1;
  return (
    <ConfirmDialog
      open={messageIds.length > 0}
      danger
      icon={<Trash2 />}
      title={isOne ? 'Удалить сообщение?' : `Удалить сообщения (${shownCount.current})?`}
      confirmLabel="Да"
      onConfirm={() => onDelete(messageIds)}
      onClose={onClose}
    >
      {isOne ? 'Сообщение исчезнет' : 'Сообщения исчезнут'} у всех участников чата. Это действие нельзя
      отменить.
    </ConfirmDialog>
  );
}
