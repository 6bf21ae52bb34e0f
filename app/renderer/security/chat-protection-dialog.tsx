/*
 * Shows the state of a chat's code verification in a header button and opens a dialog for
 * comparing the codes. A ChatProtection object holds the contacts, the loading state and the
 * ticks; the components render its store and call its methods for each action. The dialog shows
 * either a load error, one person's code, a waiting text or the list of people. A direct chat
 * begins at the partner's code, while a group begins at the list.
 */
import type { Chat } from '@nadri/api-client';
import { Copy, Shield, ShieldAlert, ShieldCheck } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { pageSignals } from '../core/page-signals';
import {
  contactCodeStatusLabel,
  contactCodeStatusLabels,
  verificationBinding,
} from '../e2ee/contact-code-status';
import type { ContactState } from '../e2ee/groups/rosters';
import { Button } from '../ui/button';
import { CheckField } from '../ui/check-field';
import { Dialog, DialogContent, DialogHeader } from '../ui/dialog';
import { Notice } from '../ui/notice';
import { LoadingText } from '../ui/skeleton';
import { ChatProtection, type ChatProtectionState } from './chat-protection';
import styles from './chat-protection-dialog.module.css';
import { StatusLine } from './dialog-parts';
import { QrCode } from './qr-code';
import { useSecurity, useTrust } from './security';

interface ChatProtectionDialogProps {
  /**
   * Read only when the component mounts, to create its ChatProtection. A parent that switches
   * chats has to remount the component, for example with a key.
   */
  chatId: string;
  /** The other person of a direct chat. */
  directUserId?: string | undefined;
  cryptoMode: Chat['cryptoMode'];
  /**
   * Someone missing from the map is shown under a general word instead of a name.
   */
  names: ReadonlyMap<string, string>;
}

/**
 * A changed code is alarming unless the group has already admitted the new keys. With status
 * "changed" and groupScoped true, groupAdmitted false gives true and groupAdmitted true gives
 * false. Outside a group a changed code is always alarming.
 */
const isAlarming = ({ status, groupScoped, groupAdmitted }: ContactState) =>
  status === 'changed' && !(groupScoped && groupAdmitted);

function summaryOf({ contacts, loading, loadError }: ChatProtectionState, directUserId: string | undefined) {
  const partner = contacts.find(({ targetUserId }) => targetUserId === directUserId);
  // A direct chat is judged by the partner alone. While the partner isn't in the list the result
  // is empty, which counts as not verified.
  const counted = directUserId ? (partner ? [partner] : []) : contacts;
  // The length check matters because every() is true for an empty list, so a chat without loaded
  // contacts would otherwise look verified. After a load error, contacts that are still present
  // don't count either.
  const isVerified = !loadError && counted.length > 0 && counted.every(({ status }) => status === 'verified');
  const isChanged = contacts.some(({ status }) => status === 'changed');
  // The order decides which message wins: an error hides the rest, then loading, then the
  // partner's own status. For a group with the statuses "verified" and "changed", isVerified is
  // false and isChanged is true, so the label says that a participant's code has changed.
  const label = () => {
    if (loadError) return 'данные недоступны';
    if (loading) return 'код ещё не сверен';
    if (directUserId) return contactCodeStatusLabels[partner?.status ?? 'unverified'];
    if (isVerified) return 'коды всех участников сверены';
    return isChanged ? 'код участника изменился' : 'есть несверенные коды участников';
  };
  return { isVerified, isChanged, isAlarm: contacts.some(isAlarming), label: `Защита чата: ${label()}` };
}

/** The header's button that shows whether the participants' codes have been compared, and the place to compare them. */
export function ChatProtectionDialog({ chatId, directUserId, cryptoMode, names }: ChatProtectionDialogProps) {
  const { protectedChats, quiet, onContactsChanged, trust } = useSecurity();
  // The initializer function runs on the first render only, so the same object and its state last
  // until unmount.
  const [protection] = useState(
    () => new ChatProtection({ chatId, protectedChats, quiet, onContactsChanged, signals: pageSignals }),
  );
  const state = useStore(protection.state);
  const needsTrust = useTrust((current) => current.needsTrust);
  const [isOpen, setOpen] = useState(false);
  const [selectedUserId, select] = useState(directUserId);
  // Whatever start() returns becomes the effect's cleanup, which React runs on unmount.
  useEffect(() => protection.start(), [protection]);

  // Handles closing as well as opening. The selection is reset both times, so a group's dialog
  // reopens at the list and not at the person viewed last.
  function open(next: boolean) {
    setOpen(next);
    select(directUserId);
    protection.setOpen(next);
  }
  // Moving between people goes through here, so that forget() accompanies each change of
  // selection.
  function choose(userId: string | undefined) {
    select(userId);
    protection.forget();
  }

  const { label, isVerified, isChanged, isAlarm } = summaryOf(state, directUserId);
  // A change outranks verification, so a single changed code is enough for the alert icon.
  const Icon = isChanged ? ShieldAlert : isVerified ? ShieldCheck : Shield;
  // Colour is stricter than the icon. If the one changed contact is already admitted to the group,
  // the icon is ShieldAlert but the tone stays undefined. The verified tone is also withheld while
  // this device itself needs to be confirmed.
  const tone = isAlarm ? 'alarm' : isVerified && !needsTrust ? 'verified' : undefined;
  const { contacts, loadError, loading, refreshing, notice } = state;
  // Looked up again on each render, so a refresh updates the open code. If the selected person is
  // no longer among the contacts, the dialog falls back to the list.
  const contact = contacts.find(({ targetUserId }) => targetUserId === selectedUserId);
  return (
    <>
      <button
        type="button"
        className={styles.button}
        data-tone={tone}
        aria-label={label}
        title={label}
        onClick={() => open(true)}
      >
        <Icon size={16} aria-hidden="true" />
        <span>Защита чата</span>
      </button>
      <Dialog open={isOpen} onOpenChange={open}>
        <DialogContent>
          <DialogHeader title="Защита чата">
            {cryptoMode === 'e2ee_enrolling' && 'Подключаем устройства участников к сквозному шифрованию. '}
            {cryptoMode === 'e2ee_required' && 'Сообщения защищены сквозным шифрованием. '}
            Сравните код лично или по другому доверенному каналу. Совпадает — отметьте его проверенным.
            Несверенный код сам по себе не отключает шифрование.
          </DialogHeader>
          <div className={styles.content}>
            {needsTrust && (
              <Notice
                title="Подтвердите это устройство, чтобы открыть зашифрованную переписку."
                action={
                  <Button
                    small
                    onClick={() => {
                      // Closes this dialog first, so that the one for restoring trust doesn't open
                      // on top of it.
                      open(false);
                      trust.open();
                    }}
                  >
                    Восстановить переписку
                  </Button>
                }
              />
            )}
            {loadError ? (
              <>
                <Notice tone="error" title="Данные недоступны">
                  {loadError}
                </Notice>
                <Button busy={refreshing} onClick={() => protection.load(true)}>
                  Повторить проверку
                </Button>
              </>
            ) : contact ? (
              <>
                {!directUserId && (
                  <div>
                    <Button look="link" onClick={() => choose(undefined)}>
                      К участникам
                    </Button>
                  </div>
                )}
                <ContactCode
                  contact={contact}
                  name={names.get(contact.targetUserId) ?? 'Собеседник'}
                  protection={protection}
                  state={state}
                />
              </>
            ) : loading || (refreshing && contacts.length === 0) ? (
              <LoadingText>Получаем код…</LoadingText>
            ) : (
              <ul className={styles.people}>
                {contacts.map((person) => (
                  <li key={person.targetUserId}>
                    <button type="button" onClick={() => choose(person.targetUserId)}>
                      <bdi>{names.get(person.targetUserId) ?? 'Участник'}</bdi>
                      <small data-alarm={isAlarming(person) || undefined}>
                        {contactCodeStatusLabel(person)}
                      </small>
                    </button>
                  </li>
                ))}
              </ul>
            )}
            <StatusLine>{notice}</StatusLine>
          </div>
        </DialogContent>
      </Dialog>
    </>
  );
}

interface ContactCodeProps {
  contact: ContactState;
  name: string;
  protection: ChatProtection;
  state: ChatProtectionState;
}

/**
 * Expects a contact whose status is "changed". groupScoped is tested first, because admission
 * matters only in a group. The middle answer belongs to the same case that isAlarming exempts, so
 * it appears as a warning and not as an error.
 */
function changeText({ groupScoped, groupAdmitted }: ContactState): string {
  if (!groupScoped) return 'Отправка новых сообщений приостановлена. Сверьте новый код с собеседником.';
  if (groupAdmitted) return 'Новые ключи уже подключены к чату. Вы лично этот код ещё не сверяли.';
  return 'Новые ключи ожидают допуска в чат. Сверьте код: если у вас есть право, участник подключится автоматически.';
}

function ContactCode({ contact, name, protection, state }: ContactCodeProps) {
  const { platform } = useSecurity();
  // These fields decide which actions appear. Approving a reset needs groupScoped, resetPending,
  // canSponsor and the status "verified", so the code has to be compared first. Continuing without
  // a comparison is offered only outside groups, for a changed code at revision 0; at revision 1
  // the same contact gets the comparison alone.
  const { number, status, groupScoped, resetPending, canSponsor, revision } = contact;
  const { actionBusy, refreshing, comparedBinding, riskBinding } = state;
  // Ticks are stored as the binding they were given for, not as true or false. If a refresh turns
  // binding "A" into "B", a stored "A" no longer matches: the box appears unticked and its button
  // is disabled until the user compares again. Without a binding neither box can count as ticked.
  const binding = verificationBinding(contact);
  const isChanged = status === 'changed';
  // Locks the boxes while an action or a refresh runs, since the contact may be about to change.
  const isWaiting = actionBusy || refreshing;

  // Either outcome ends in a notice. The failure handler is the second argument of then, so it
  // answers for the clipboard and not for an error thrown by the first handler.
  const copy = () =>
    platform.copyText(number ?? '').then(
      () => protection.notify('Код скопирован.'),
      () => protection.notify('Не удалось скопировать. Выделите код вручную.'),
    );

  return (
    <>
      <div className={styles.person}>
        <strong>
          <bdi>{name}</bdi>
        </strong>
        <output>{contactCodeStatusLabel(contact)}</output>
      </div>
      {isChanged && (
        <Notice tone={isAlarming(contact) ? 'error' : 'warning'} title="Код собеседника изменился">
          {changeText(contact)}
        </Notice>
      )}
      <div className={styles.number}>
        <p>{number ?? 'Код недоступен'}</p>
        <Button small disabled={!number} onClick={copy}>
          <Copy size={15} aria-hidden="true" />
          Скопировать код
        </Button>
      </div>
      {status !== 'verified' && (
        <>
          <CheckField
            checked={!!binding && comparedBinding === binding}
            disabled={isWaiting || !binding}
            onChange={(checked) => protection.compare(checked ? binding : '')}
          >
            Я сравнил{isChanged && ' новый'} код с собеседником другим способом. Он совпадает.
          </CheckField>
          <Button
            look="primary"
            busy={actionBusy}
            disabled={refreshing || !binding || comparedBinding !== binding}
            onClick={() => protection.markVerified(contact)}
          >
            Сохранить сверку кода
          </Button>
        </>
      )}
      {groupScoped && resetPending && canSponsor && status === 'verified' && (
        <Button
          look="primary"
          busy={actionBusy}
          disabled={refreshing}
          onClick={() => protection.approveReset(contact)}
        >
          Подтвердить подключение в этот чат
        </Button>
      )}
      {!groupScoped && isChanged && revision === 0 && (
        <div className={styles.risk}>
          <p>
            Раньше вы не сверяли этот контакт. Можно продолжить без отметки сверки, принимая риск подмены.
          </p>
          <CheckField
            checked={!!binding && riskBinding === binding}
            disabled={isWaiting}
            onChange={(checked) => protection.acceptRisk(checked ? binding : '')}
          >
            Я понимаю риск подмены и хочу продолжить без сверки кода.
          </CheckField>
          <Button
            disabled={isWaiting || !binding || riskBinding !== binding}
            onClick={() => protection.acceptUnverified(contact)}
          >
            Продолжить без сверки
          </Button>
        </div>
      )}
      <Details key={binding} contact={contact} />
    </>
  );
}

function Details({ contact }: { contact: ContactState }) {
  const { payload, status, previousFingerprint, currentFingerprint } = contact;
  // Follows the element's own toggling through onToggle, so the QR code is rendered only while the
  // section is open. The parent uses the binding as key, so a different code remounts this
  // component and it starts closed.
  const [isOpen, setOpen] = useState(false);
  return (
    <details className={styles.details} open={isOpen} onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>QR-код и подробности</summary>
      {isOpen && payload && (
        <QrCode
          text={payload}
          label="QR для независимой сверки кода"
          fallback={<p>QR недоступен. Сравните код вручную.</p>}
        />
      )}
      <p>
        Сверка помогает обнаружить подмену ключей, но не удостоверяет личность человека. Несверенный код не
        означает, что шифрование выключено. Сравнивайте код через канал, которому доверяете.
      </p>
      {status === 'changed' && (
        <>
          <p>Прежний отпечаток: {previousFingerprint}</p>
          <p>Текущий отпечаток: {currentFingerprint}</p>
        </>
      )}
    </details>
  );
}
