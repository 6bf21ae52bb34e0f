import { Button } from '../ui/button';
import styles from './device-error-alert.module.css';

interface DeviceErrorAlertProps {
  error: { message: string };
  onCheckDevices: () => void;
}

/** Why a microphone or camera doesn't work, with the way to another one. */
export function DeviceErrorAlert({ error, onCheckDevices }: DeviceErrorAlertProps) {
  return (
    <div role="alert" className={styles.alert}>
      {error.message}
      <Button small onClick={onCheckDevices}>
        Проверить устройства
      </Button>
    </div>
  );
}
