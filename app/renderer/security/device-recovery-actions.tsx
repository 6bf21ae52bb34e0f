/*
 * Offers two buttons, one for a QR invitation and one for the list of emergency codes, each with
 * its dialog. The requests that the user starts go through run, which admits one at a time and
 * turns a failure into a message, shown under the buttons or in the open dialog. While an
 * invitation exists, an effect asks the transport whether a device has connected, and closes the
 * dialog when one has or when time is up. The code list is held by the outer component, and
 * EmergencyCodes shows it or asks for the recovery set to make one.
 */
import type { QrInvitation } from '@nadri/shared/e2ee/recovery-qr';
import { Copy, KeyRound, QrCode as QrIcon } from 'lucide-react';
import { useEffect, useState } from 'react';
import { serverNow } from '../core/server-clock';
import type { QrLoginTransport } from '../e2ee/qr-login-transport';
import { errorText } from '../e2ee/transport-errors';
import { Button } from '../ui/button';
import { Dialog, DialogContent, DialogHeader } from '../ui/dialog';
import { Notice } from '../ui/notice';
import styles from './device-recovery-actions.module.css';
import { ActionError, SecretField, StatusLine, useLastShown } from './dialog-parts';
import { QrCode } from './qr-code';
import { useBlockingDialog, useSecurity, useTrust } from './security';

const COMPLETION_MS = 1500;

const LIST_CHANGED =
  'На другом устройстве уже создан новый список. Нажмите «Сформировать 10 кодов» ещё раз, только если хотите заменить его.';

const NOT_CONNECTED = 'Сначала подключите это устройство: нажмите «Подключение устройства и восстановление».';

export interface DeviceRecoveryActionsProps {
  transport: QrLoginTransport;
  /** Another device has the history now. */
  onConnected: () => void;
}

/** Two ways into the account that are prepared on a trusted device: a code to scan, and codes to keep. */
export function DeviceRecoveryActions({ transport, onConnected }: DeviceRecoveryActionsProps) {
  const [invitation, setInvitation] = useState<QrInvitation | null>(null);
  const [codesOpen, setCodesOpen] = useState(false);
  const [codes, setCodes] = useState<string[] | null>(null);
  /** The account has codes, be they known here or not: new ones end them. */
  const [hasList, setHasList] = useState(false);
  const [busy, setBusy] = useState(false);
  const [message, setMessage] = useState('');
  const needsTrust = useTrust((state) => state.needsTrust);
  useBlockingDialog(!!invitation || codesOpen);

  // The message is cleared before the work, so one that the work sets itself stays. A changed list
  // is reported before a missing trust, and that before the general text.
  async function run(work: () => Promise<void>) {
    if (busy) return;
    setBusy(true);
    setMessage('');
    try {
      await work();
    } catch (error) {
      setMessage(
        errorText(error) === 'EMERGENCY_SET_CHANGED'
          ? LIST_CHANGED
          : needsTrust
            ? NOT_CONNECTED
            : 'Не удалось завершить действие. Проверьте сохранённый набор и подключение.',
      );
    }
    setBusy(false);
  }

  // A new onConnected at each render would restart the checks each time, so the parent should pass
  // a stable one; the expiry is computed anew from expiresAt and does not move.
  useEffect(() => {
    if (!invitation) return;
    // Keeps slow checks from overlapping: if the first answer takes 4 s, the ticks at 1.5 s and 3
    // s return at once and the next check comes at 4.5 s.
    let isChecking = false;
    let isOver = false;
    const check = async () => {
      if (isChecking) return;
      isChecking = true;
      try {
        // The invitation may have been closed during either await, so isOver is asked after both.
        if ((await transport.qrCompletion()) && !isOver) {
          // Comes before the dialog closes: if it rejects, the invitation is still set and the
          // next check tries again.
          await transport.cancelQrInvitation();
          if (!isOver) {
            setInvitation(null);
            setMessage('Приложение подключено. Передача истории завершена.');
            onConnected();
          }
        }
      } catch {
        // The next check follows.
      }
      isChecking = false;
    };
    void check();
    const checks = setInterval(check, COMPLETION_MS);
    // Measured by serverNow, so that a wrong clock on this device does not shift the end. With 60
    // s left the timer gets 60000; a time already past gives a negative delay, which closes the
    // dialog almost at once.
    const expiry = setTimeout(() => setInvitation(null), Date.parse(invitation.expiresAt) - serverNow());
    return () => {
      isOver = true;
      clearInterval(checks);
      clearTimeout(expiry);
    };
  }, [invitation, transport, onConnected]);

  // The buttons use aria-disabled, which does not stop clicks, so it is the busy check in run that
  // ignores them.
  return (
    <>
      <Button
        small
        aria-disabled={busy}
        onClick={() => run(async () => setInvitation((await transport.createQrInvitation()).invitation))}
      >
        <QrIcon size={15} aria-hidden="true" />
        Подключить устройство по QR
      </Button>
      <Button
        small
        aria-disabled={busy}
        onClick={() =>
          run(async () => {
            const list = await transport.emergencyCodes();
            setCodes(list.codes);
            // A list made elsewhere has no codes to show here but still counts: codes null with
            // isElsewhere true gives true and brings up the warning about replacing it.
            setHasList(!!list.codes || !!list.isElsewhere);
            setCodesOpen(true);
          })
        }
      >
        <KeyRound size={15} aria-hidden="true" />
        10 аварийных кодов
      </Button>
      <StatusLine>{!codesOpen && !invitation && message}</StatusLine>
      <InvitationDialog
        invitation={invitation}
        message={message}
        onClose={() =>
          run(async () => {
            // If this fails, the invitation stays open and the dialog shows the message.
            await transport.cancelQrInvitation();
            setInvitation(null);
          })
        }
      />
      <Dialog
        open={codesOpen}
        onOpenChange={() => {
          if (busy) return;
          setCodesOpen(false);
          // Otherwise the dialog's last message would turn up under the buttons. The codes are
          // dropped later, when the closing has finished, so the form does not show in their place
          // meanwhile.
          setMessage('');
        }}
        onOpenChangeComplete={(open) => !open && setCodes(null)}
      >
        <DialogContent mobilePresentation="form" forceOverlay>
          <EmergencyCodes
            codes={codes}
            hasList={hasList}
            busy={busy}
            message={message}
            run={run}
            onMessage={setMessage}
            onRenew={() => {
              if (busy) return;
              setCodes(null);
              // After the first creation hasList is still false, as onCreate sets only the codes;
              // this makes the form speak of a replacement.
              setHasList(true);
              setMessage('Для нового списка введите сохранённый NADRI1.');
            }}
            onCreate={async (recoverySet) =>
              setCodes((await transport.generateEmergencyCodes(recoverySet, true)).codes)
            }
          />
        </DialogContent>
      </Dialog>
    </>
  );
}

interface InvitationDialogProps {
  invitation: QrInvitation | null;
  message: string;
  onClose: () => void;
}

function InvitationDialog({ invitation, message, onClose }: InvitationDialogProps) {
  const shown = useLastShown(!!invitation, invitation);
  const expiry = shown && new Date(shown.expiresAt);
  return (
    <Dialog open={!!invitation} onOpenChange={onClose}>
      <DialogContent forceOverlay>
        <DialogHeader title="Подключить новое устройство">
          Войдите в тот же аккаунт на новом устройстве и отсканируйте QR. Затем подтвердите запрос здесь.
        </DialogHeader>
        <div className={styles.content}>
          {shown && <QrCode text={JSON.stringify(shown)} label="Секретный QR подключения устройства" />}
          <p className={styles.hint}>
            QR действует до {expiry?.toLocaleTimeString('ru-RU', { hour: '2-digit', minute: '2-digit' })}. Не
            пересылайте его посторонним.
          </p>
          <ActionError>{message}</ActionError>
        </div>
      </DialogContent>
    </Dialog>
  );
}

interface EmergencyCodesProps {
  codes: string[] | null;
  hasList: boolean;
  busy: boolean;
  message: string;
  run: (work: () => Promise<void>) => Promise<void>;
  onMessage: (message: string) => void;
  onRenew: () => void;
  /**
   * Must reject on failure, or the form would drop the recovery set as if it had worked.
   */
  onCreate: (recoverySet: string) => Promise<void>;
}

function EmergencyCodes(props: EmergencyCodesProps) {
  const { codes, hasList, busy, message, run, onMessage, onRenew, onCreate } = props;
  const { platform } = useSecurity();
  const [recoverySet, setRecoverySet] = useState('');
  // The recovery set is trimmed only to see whether it is blank; onCreate gets it as typed. Codes
  // serve as list keys and so must differ from one another.
  return (
    <>
      <DialogHeader title="10 аварийных кодов">
        Любой один код восстановит зашифрованную историю без другого доверенного устройства. Коды
        многоразовые. Храните их отдельно и никому не передавайте.
      </DialogHeader>
      <div className={styles.content}>
        <p className={styles.hint}>
          Коды многократные. Создание нового списка не отзывает старый набор NADRI1 и ранее сохранённые копии
          кодов с их зашифрованными данными.
        </p>
        {codes ? (
          <>
            <ol aria-label="Аварийные коды" className={styles.codes}>
              {codes.map((code) => (
                <li key={code}>{code}</li>
              ))}
            </ol>
            <div className={styles.row}>
              <Button
                look="primary"
                aria-disabled={busy}
                onClick={() =>
                  run(async () => {
                    await platform.copyText(codes.join('\n'));
                    onMessage('Все 10 кодов скопированы.');
                  })
                }
              >
                <Copy size={17} aria-hidden="true" />
                Скопировать 10 кодов
              </Button>
              <Button aria-disabled={busy} onClick={onRenew}>
                Сформировать новый список
              </Button>
            </div>
          </>
        ) : (
          <>
            {hasList && (
              <Notice title="У аккаунта уже есть аварийные коды">
                Новый список заменит прежний: сохранённые ранее коды больше не восстановят историю.
              </Notice>
            )}
            <p className={styles.hint}>
              {hasList ? 'Для нового списка' : 'Для первого создания'} нужен набор, который вы сохранили при
              настройке шифрования. Одного входа в аккаунт недостаточно.
            </p>
            <SecretField label="Сохранённый набор NADRI1" value={recoverySet} onChange={setRecoverySet} />
            <Button
              look="primary"
              wide
              busy={busy}
              busyLabel="Формируем…"
              disabled={!recoverySet.trim()}
              onClick={() =>
                run(async () => {
                  await onCreate(recoverySet);
                  // The component stays mounted when the codes replace the form, so without this
                  // the secret would be back in the field on renewal. A failed attempt skips this
                  // line and keeps what was typed.
                  setRecoverySet('');
                })
              }
            >
              Сформировать 10 кодов
            </Button>
          </>
        )}
        <StatusLine>{message}</StatusLine>
      </div>
    </>
  );
}
