/*
 * Puts the deletion of the chats stored here behind an explicit consent. The danger button stays
 * disabled until the checkbox is ticked and then calls trust.startAnew(); the quiet button leaves
 * through trust.closeConnect. The parent passes busy, which locks the checkbox and the way out
 * while work runs.
 */
import { useState } from 'react';
import { Button } from '../ui/button';
import { CheckField } from '../ui/check-field';
import { DialogFooter } from '../ui/dialog';
import { Notice } from '../ui/notice';
import { useSecurity } from './security';

export const RESET_ELSEWHERE_TITLE = 'Аккаунт перешёл на новые ключи';
export const RESET_ELSEWHERE_HINT =
  'Сервер сообщает, что на другом устройстве выбрали «Продолжить без прежней истории». Сохранённые здесь чаты по-прежнему можно читать. Чтобы подключить это устройство заново, их придётся удалить. Возможно, это их последняя копия.';

/** Asks before this device follows the account into an identity that it has got elsewhere. */
export function ResetElsewhere({ busy }: { busy: boolean }) {
  const { trust } = useSecurity();
  // Kept in the component and not in the trust state, so each new mount starts unticked and an
  // earlier consent is not carried over.
  const [isConfirmed, setConfirmed] = useState(false);
  return (
    <>
      <Notice title="Это были не вы?">
        Остановитесь здесь: возможно, кто-то узнал ваш пароль или сервер сообщает неправду. Пока вы ничего не
        удалили, чаты остаются на этом устройстве.
      </Notice>
      <CheckField checked={isConfirmed} disabled={busy} onChange={setConfirmed}>
        Это моё решение, и я понимаю, что сохранённые здесь чаты удалятся
      </CheckField>
      <DialogFooter>
        <Button look="quiet" disabled={busy} onClick={trust.closeConnect}>
          Оставить чаты
        </Button>
        <Button
          look="danger-solid"
          busy={busy}
          busyLabel="Удаляем…"
          disabled={!isConfirmed}
          onClick={() => trust.startAnew()}
        >
          Удалить чаты и продолжить
        </Button>
      </DialogFooter>
    </>
  );
}
