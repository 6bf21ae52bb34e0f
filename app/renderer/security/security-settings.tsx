/*
 * Lists the account's trusted devices and lets the user revoke one, reach recovery, or end all
 * sessions. One transport serves the whole section: load and revoke both replace the same list,
 * and a counter keeps a slow load from overwriting a newer result. The recovery part and the login
 * approval call load again once a device has been connected. The logout and revoke dialogs keep
 * their own busy and failed flags and learn the outcome from the promise their callback returns.
 */
import type { RosterDevice } from '@nadri/shared/e2ee/roster-trust';
import { CloudUpload, Monitor, RefreshCw, Smartphone } from 'lucide-react';
import { useCallback, useEffect, useRef, useState } from 'react';
import type { DeviceList } from '../e2ee/devices/devices';
import { Button } from '../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../ui/dialog';
import { Notice } from '../ui/notice';
import { LoadingText } from '../ui/skeleton';
import { DeviceRecoveryActions, type DeviceRecoveryActionsProps } from './device-recovery-actions';
import { ActionError, useLastShown } from './dialog-parts';
import { LoginApprovalDialog } from './login-approval/login-approval-dialog';
import { useBlockingDialog, useSecurity, useTrust } from './security';
import styles from './security-settings.module.css';

/**
 * Used twice for one failure: as the error of the device list and inside the revoke dialog, which
 * stays open.
 */
const REVOKE_FAILED = 'Не удалось отозвать доверие. Обновите список и повторите.';

/**
 * For display only; revoking and comparing use the full id. An id 'a1b2c3d4e5f6' is shown as
 * 'a1b2c3d4'.
 */
const shortId = ({ id }: RosterDevice) => id.slice(0, 8);

/**
 * Falls back from the name to the creation day and then to the short id, so two unnamed devices
 * can still be told apart. An empty name counts as none: without a date, id 'a1b2c3d4e5f6' gives
 * 'Устройство от a1b2c3d4'. The phone icon is chosen by searching this label too, so a device
 * without a name gets the monitor.
 */
export function deviceLabel(device: RosterDevice): string {
  const { displayName, createdAt } = device;
  if (displayName) return String(displayName);
  const origin = createdAt ? new Date(String(createdAt)).toLocaleDateString('ru-RU') : shortId(device);
  return `Устройство от ${origin}`;
}

interface SecuritySettingsProps {
  /** Trouble with texts that this device keeps for the user. */
  storageMessages: readonly string[];
  /** Leads to the dialog that connects this device. */
  onRecover: () => void;
  /** Ends all sessions of the account; false when the service has not confirmed it. */
  onLogoutAll: () => Promise<boolean>;
  /** The user has given that up after a failure. */
  onStay?: () => void;
}

/** The settings' section about devices and recovery. */
export function SecuritySettings(props: SecuritySettingsProps) {
  const { storageMessages, onRecover, onLogoutAll, onStay } = props;
  const { createTransport, platform } = useSecurity();
  // The function is passed, not called, so React runs it once on mount. A new transport on each
  // render would change load and make the effect below fetch again every time.
  const [transport] = useState(createTransport);
  // Null means that nothing has arrived yet, which differs from a loaded list without active
  // devices: the notice about an unconfirmed device waits for a real list.
  const [list, setList] = useState<DeviceList | null>(null);
  const [error, setError] = useState('');
  // Starts true because the effect loads on mount. During that first load the loading text is
  // shown; the refresh button looks busy only once there is a list or an error.
  const [isLoading, setLoading] = useState(true);
  // The device that the user is asked about. Null keeps the dialog closed.
  const [revoked, setRevoked] = useState<RosterDevice | null>(null);
  // The number of the newest load. Raising it makes the answers of all earlier loads stale.
  const latestLoad = useRef(0);

  const load = useCallback(async () => {
    // Each call takes its own number. If load 1 answers after load 2 has started, it compares 1
    // with 2 and changes nothing, neither the list nor the error nor the loading flag.
    const number = ++latestLoad.current;
    const isLatest = () => number === latestLoad.current;
    setLoading(true);
    try {
      const devices = await transport.devices();
      if (isLatest()) {
        setList(devices);
        setError('');
      }
    } catch {
      // The list is left alone, so devices loaded earlier stay visible next to the error.
      if (isLatest()) setError('Не удалось загрузить устройства. Проверьте подключение и повторите.');
    }
    // A stale load must not clear the flag, because the newer one is still running or has already
    // cleared it.
    if (isLatest()) setLoading(false);
  }, [transport]);
  useEffect(() => {
    void load();
    // On unmount the counter moves on, so an answer that comes later sets no state.
    return () => {
      latestLoad.current += 1;
    };
  }, [load]);

  // Revokes one device for the dialog below. It resolves when the device is known to be revoked
  // and rejects otherwise, and the dialog depends on that to decide whether to show a failure.
  async function revoke(device: RosterDevice) {
    // A load already under way may carry a list from before the revocation and would bring the
    // device back as active, so its answer is discarded.
    latestLoad.current += 1;
    // The discarded load can no longer clear this flag itself; without this line the refresh
    // button would stay busy.
    setLoading(false);
    setError('');
    try {
      setList(await transport.revokeDevice(device.id));
    } catch (failure) {
      // Perhaps only the response was lost.
      const now = await transport.devices().catch(() => null);
      if (now) setList(now);
      // The fresh list decides whether the revocation took effect. A device that is missing or no
      // longer active counts as revoked despite the failed call; a list that could not be fetched
      // counts as a failure.
      if (!now || now.devices.some(({ id, status }) => id === device.id && status === 'active')) {
        setError(REVOKE_FAILED);
        // Skips the setRevoked(null) below, so the dialog stays open for another try.
        throw failure;
      }
    }
    setRevoked(null);
  }

  // Devices with any other status are left out of the view. Before the first load this is empty.
  const active = list?.devices.filter(({ status }) => status === 'active') ?? [];
  return (
    <div className={styles.section}>
      <header>
        <h2>Безопасность</h2>
        <p>Устройства и доступ к зашифрованной переписке.</p>
      </header>
      <section className={styles.card}>
        <h3>Доверенные устройства</h3>
        {platform.capabilities.kind === 'web' && <LoginApprovalDialog onConnected={load} />}
        {!list && !error && <LoadingText>Загружаем устройства</LoadingText>}
        {active.length > 0 && (
          <ul className={styles.devices}>
            {active.map((device) => (
              <li key={device.id}>
                {/iPhone|Android/.test(deviceLabel(device)) ? (
                  <Smartphone size={18} aria-hidden="true" />
                ) : (
                  <Monitor size={18} aria-hidden="true" />
                )}
                <span>
                  <strong>{deviceLabel(device)}</strong>
                  <small>
                    {device.id === list?.currentId ? 'Это устройство' : 'Доверенное устройство'} ·{' '}
                    {shortId(device)}
                  </small>
                </span>
                <Button look="quiet" small onClick={() => setRevoked(device)}>
                  Отозвать доверие
                </Button>
              </li>
            ))}
          </ul>
        )}
        {list && !active.some(({ id }) => id === list.currentId) && (
          <Notice title="Это устройство пока не подтверждено">
            Подтвердите подключение на другом доверенном устройстве.
          </Notice>
        )}
        {error && (
          <Notice tone="error" title="Не удалось обновить устройства">
            {error}
          </Notice>
        )}
        <Button small busy={isLoading && !!(list || error)} onClick={load}>
          <RefreshCw size={15} aria-hidden="true" />
          Обновить список
        </Button>
      </section>
      <RecoverySection
        transport={transport}
        storageMessages={storageMessages}
        onRecover={onRecover}
        onConnected={load}
      />
      <LogoutSection onLogoutAll={onLogoutAll} onStay={onStay} />
      <RevokeDialog device={revoked} onRevoke={revoke} onClose={() => setRevoked(null)} />
    </div>
  );
}

/**
 * Keyed by the values of backupProblem in the trust state, so a new kind of problem needs its text
 * here.
 */
const BACKUP_PROBLEMS = {
  waiting: 'Резервная копия ожидает повторной отправки. Подтверждённые сообщения остаются доступны.',
  refused:
    'Резервное копирование остановлено проверкой безопасности: данные сервера не подтверждены вашими устройствами. Прежняя история сохранена.',
  locked:
    'Последнюю резервную копию сделало другое устройство, и здесь она не открывается. Откройте Nadri на нём, а если его больше нет, используйте набор восстановления.',
};

interface RecoverySectionProps
  extends DeviceRecoveryActionsProps,
    Pick<SecuritySettingsProps, 'storageMessages' | 'onRecover'> {}

function RecoverySection({ transport, storageMessages, onRecover, onConnected }: RecoverySectionProps) {
  const backupProblem = useTrust((state) => state.backupProblem);
  const waitingMessages = useTrust((state) => state.waitingMessages);
  const transferNote = useTrust((state) => state.transferNote);
  // The set drops repeated texts, which matters because each message is also its React key. Order
  // is that of first appearance: waiting 'A', note 'B' and storage 'A', 'C' give A, B, C.
  const messages = new Set([...waitingMessages, ...(transferNote ? [transferNote] : []), ...storageMessages]);
  return (
    <section className={styles.card}>
      <h3>Восстановление и резервная копия</h3>
      {backupProblem && (
        <p className={styles.warning}>
          <CloudUpload size={18} aria-hidden="true" />
          {BACKUP_PROBLEMS[backupProblem]}
        </p>
      )}
      {[...messages].map((message) => (
        <p key={message}>{message}</p>
      ))}
      <div className={styles.buttons}>
        <Button small onClick={onRecover}>
          Подключение устройства и восстановление
        </Button>
        <DeviceRecoveryActions transport={transport} onConnected={onConnected} />
      </div>
    </section>
  );
}

function LogoutSection({ onLogoutAll, onStay }: Pick<SecuritySettingsProps, 'onLogoutAll' | 'onStay'>) {
  const [isOpen, setOpen] = useState(false);
  const [busy, setBusy] = useState(false);
  const [failed, setFailed] = useState(false);
  useBlockingDialog(isOpen);

  async function logout() {
    setBusy(true);
    setFailed(false);
    // A rejected call and a plain false are treated alike: in both cases the logout is not
    // confirmed and the dialog shows the failure.
    const done = await onLogoutAll().catch(() => false);
    setFailed(!done);
    setBusy(false);
  }

  const close = () => {
    // The dialog cannot be left while the request runs, so its result is still seen.
    if (busy) return;
    // Told to the parent only when the user leaves after a failed attempt. Cancelling before any
    // attempt does not call it.
    if (failed) onStay?.();
    setOpen(false);
    setFailed(false);
  };
  return (
    <section className={styles.card}>
      <h3>Вход в аккаунт</h3>
      <p>
        Обычный выход завершает только текущую сессию. Выход не отзывает доверие и не удаляет сохранённые
        ключи и историю.
      </p>
      <Button look="danger" small onClick={() => setOpen(true)}>
        Выйти на всех устройствах
      </Button>
      <Dialog open={isOpen} onOpenChange={close}>
        <DialogContent showCloseButton={!busy} forceOverlay>
          <DialogHeader title="Выйти на всех устройствах?">
            Все сессии этого аккаунта завершатся, включая текущую. Чтобы продолжить, потребуется снова войти.
            Сохранённые ключи и история останутся в своих установках; доверие к ним не отзывается.
          </DialogHeader>
          {failed && (
            <ActionError>Не удалось подтвердить выход. Проверьте подключение и повторите.</ActionError>
          )}
          <DialogFooter>
            <Button look="quiet" disabled={busy} onClick={close}>
              Отмена
            </Button>
            <Button look="danger-solid" busy={busy} busyLabel="Выходим…" onClick={logout}>
              Выйти везде
            </Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
    </section>
  );
}

interface RevokeDialogProps {
  device: RosterDevice | null;
  /**
   * Has to reject when the revocation failed; a promise that resolves is taken as success.
   */
  onRevoke: (device: RosterDevice) => Promise<void>;
  onClose: () => void;
}

function RevokeDialog({ device, onRevoke, onClose }: RevokeDialogProps) {
  const [busy, setBusy] = useState(false);
  const [failed, setFailed] = useState(false);
  // Used for the description alone. Whether the dialog is open and which device is revoked depend
  // on device itself.
  const shown = useLastShown(!!device, device);
  useBlockingDialog(!!device);

  async function revoke() {
    if (!device) return;
    setBusy(true);
    setFailed(false);
    // On success the parent has already set device to null, which closes the dialog without
    // onClose. On failure device stays, and the same button tries again.
    await onRevoke(device).catch(() => setFailed(true));
    setBusy(false);
  }

  const close = () => {
    if (busy) return;
    // The component stays mounted between devices, so a failure left here would greet the next one
    // picked.
    setFailed(false);
    onClose();
  };
  return (
    <Dialog open={!!device} onOpenChange={close}>
      <DialogContent showCloseButton={!busy} forceOverlay>
        <DialogHeader title="Отозвать доверие устройству?">
          {shown && `${deviceLabel(shown)} (${shortId(shown)}) `}
          больше не сможет подтверждать новые подключения и получать новые ключи. Уже скачанная история может
          сохраниться на устройстве. Вход в аккаунт там останется: с него можно звонить и удалять чаты от
          вашего имени. Чтобы завершить его, нажмите затем «Выйти на всех устройствах».
        </DialogHeader>
        {failed && <ActionError>{REVOKE_FAILED}</ActionError>}
        <DialogFooter>
          <Button look="quiet" disabled={busy} onClick={close}>
            Отмена
          </Button>
          <Button look="danger-solid" busy={busy} busyLabel="Отзываем…" onClick={revoke}>
            Отозвать доверие
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
