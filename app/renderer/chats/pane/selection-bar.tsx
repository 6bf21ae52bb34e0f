/*
 * Shows how many messages are selected and offers to delete, forward or deselect them. It holds no
 * state: the selection and the permissions arrive as props, and the buttons call back to the
 * parent.
 */
import { Forward, Trash2, X } from 'lucide-react';
import { Button } from '../../ui/button';
import styles from './strips.module.css';

interface SelectionBarProps {
  count: number;
  /** Those of the selected messages that the user may delete. */
  deletableIds: readonly string[];
  canForward: boolean;
  onDelete: (messageIds: readonly string[]) => void;
  onForward: () => void;
  onClear: () => void;
}

export function SelectionBar(props: SelectionBarProps) {
  const { count, deletableIds, canForward, onDelete, onForward, onClear } = props;
  // With five selected and two of them deletable, the bar says 5 while deleting passes on two ids.
  // With none deletable, the button is disabled and its tooltip says why.
  const canDelete = deletableIds.length > 0;
  return (
    <div role="toolbar" aria-label="Действия с выделенными сообщениями" className={styles.strip}>
      <b className={styles.grow}>Выбрано: {count}</b>
      <Button
        small
        look="danger"
        disabled={!canDelete}
        title={canDelete ? undefined : 'Можно удалить только свои сообщения'}
        onClick={() => onDelete(deletableIds)}
      >
        <Trash2 aria-hidden="true" />
        Удалить
      </Button>
      <Button small disabled={!canForward} onClick={onForward}>
        <Forward aria-hidden="true" />
        Переслать
      </Button>
      <Button look="icon" aria-label="Снять выделение" onClick={onClear}>
        <X size={18} aria-hidden="true" />
      </Button>
    </div>
  );
}
