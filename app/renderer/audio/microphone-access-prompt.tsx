/*
 * Shows the dialog that comes before the first use of the microphone and hands its answer to
 * whoever waits for it. While mounted, the component is registered as the onboarding prompt; each
 * call opens the dialog and returns a promise. Confirming only notes the answer, and the promise
 * settles once the dialog has closed.
 */
import { Mic } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { ConfirmDialog } from '../ui/alert-dialog';
import { setMicrophoneOnboardingPrompt } from './microphone';

interface Question {
  readonly answer: Promise<boolean>;
  readonly resolve: (accepted: boolean) => void;
}

/** Explains the very first use of the microphone before the system asks for it. */
export function MicrophoneAccessPrompt() {
  const question = useRef<Question>(null);
  const [open, setOpen] = useState(false);
  const isAccepted = useRef(false);
  // Not before the focus is back on the button that asked, which may go once the microphone works.
  const finish = () => {
    question.current?.resolve(isAccepted.current);
    question.current = null;
  };
  useEffect(() => {
    const unregister = setMicrophoneOnboardingPrompt(() => {
      // A second request while the question is open shares its promise, so one answer serves both.
      question.current ??= ask();
      isAccepted.current = false;
      setOpen(true);
      return question.current.answer;
    });
    return () => {
      unregister();
      // Unmounting counts as "later"; otherwise the waiting caller would hang forever.
      question.current?.resolve(false);
      question.current = null;
    };
  }, []);
  return (
    <ConfirmDialog
      open={open}
      icon={<Mic />}
      title="Доступ к микрофону"
      confirmLabel="Продолжить"
      cancelLabel="Не сейчас"
      onConfirm={() => {
        isAccepted.current = true;
      }}
      onClose={() => setOpen(false)}
      onClosed={finish}
    >
      <p>
        Микрофон нужен, чтобы вас слышали в голосовом канале, звонке или голосовом сообщении. После
        продолжения система может запросить разрешение. Если доступ запрещён, разрешите его для Nadri в
        настройках конфиденциальности системы и повторите действие.
      </p>
      <p>Можно будет запросить позже</p>
    </ConfirmDialog>
  );
}

function ask(): Question {
  let resolve: Question['resolve'] = () => {};
  const answer = new Promise<boolean>((settle) => {
    // The executor runs at once, so resolve is already the real one when it is returned.
    resolve = settle;
  });
  return { answer, resolve };
}
