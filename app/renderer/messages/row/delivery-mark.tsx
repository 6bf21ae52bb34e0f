/*
 * Turns the outbox entry and the status of a message into one icon with a label. `markOf` chooses,
 * DeliveryMark draws, and a message without a matching state gets no mark.
 */
import { Check, CheckCheck, Clock } from 'lucide-react';
import type { Message } from '../../content/message';

interface Mark {
  Icon: typeof Check;
  label: string;
  hint?: string;
}

/**
 * The order of the checks decides. An outbox entry that is not yet accepted wins over any status;
 * "read" wins over an accepted entry; an accepted entry wins over "delivered" and "sent", so
 * `accepted` with `sent` reads "Принято сервером".
 */
function markOf({ outbox, status }: Message): Mark | undefined {
  if (outbox && outbox.state !== 'accepted') {
    return outbox.durable
      ? {
          Icon: Clock,
          label: 'Ожидает отправки',
          hint: 'Сохранено на устройстве. Ожидает принятия сервером',
        }
      : { Icon: Clock, label: 'Сохраняется на устройстве' };
  }
  if (status === 'read') return { Icon: CheckCheck, label: 'Прочитано' };
  if (outbox) return { Icon: Check, label: 'Принято сервером' };
  if (status === 'delivered') return { Icon: Check, label: 'Доставлено' };
  return status === 'sent' ? { Icon: Check, label: 'Отправлено' } : undefined;
}

/** Whether an own message is waiting, sent, delivered or read. */
export function DeliveryMark({ message }: { message: Message }) {
  const mark = markOf(message);
  if (!mark) return null;
  const { Icon, label, hint = label } = mark;
  return (
    <span role="img" aria-label={label} title={hint} style={{ display: 'flex' }}>
      <Icon size={15} aria-hidden="true" />
    </span>
  );
}
