import { Button } from '../ui/button';

interface QrLoginPanelProps {
  onAuthSuccess: (accessToken: string) => Promise<void>;
  onCancel: () => void;
}

export function QrLoginPanel({ onCancel }: QrLoginPanelProps) {
  return (
    <>
      <p>В этой версии вход по QR-коду недоступен. Войдите по почте и паролю.</p>
      <Button wide onClick={onCancel}>
        Войти по почте и паролю
      </Button>
    </>
  );
}
