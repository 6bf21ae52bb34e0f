// Before the sheets that refine it.
import './modal.module.css';

import { AlertDialog as AlertParts } from '@base-ui/react/alert-dialog';
import { type ComponentProps, type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import { useIsLeft } from '../core/forms/use-is-left';
import { userErrorMessage } from '../core/user-error-message';
import styles from './alert-dialog.module.css';
import { Button } from './button';
import { MODAL_GESTURE_BOUNDARY } from './gesture-boundary';
import { usePopupLayer } from './layers';
import modal from './modal.module.css';

type AlertDialogProps = Omit<AlertParts.Root.Props, 'actionsRef'>;

/**
 * The layer's props are spread last and win over the caller's, so a handler given here takes
 * effect only as far as `usePopupLayer` passes it on.
 */
export function AlertDialog(props: AlertDialogProps) {
  return <AlertParts.Root {...props} {...usePopupLayer(true, props)} />;
}

export const AlertDialogTitle = AlertParts.Title;
export const AlertDialogDescription = AlertParts.Description;

interface AlertDialogContentProps extends Omit<ComponentProps<typeof AlertParts.Popup>, 'className'> {
  className?: string;
  size?: 'default' | 'sm';
}

/**
 * `popup` is spread last, so a caller can replace the attributes set here. `className` and `size`
 * are taken out first: the class is added to the dialog's own instead of replacing them.
 * `forceRender` draws the backdrop even when this dialog is nested in another, where Base UI would
 * leave it out.
 */
export function AlertDialogContent({ className, size = 'default', ...popup }: AlertDialogContentProps) {
  return (
    <AlertParts.Portal data-slot="alert-dialog-portal" container={document.body}>
      <AlertParts.Backdrop
        data-slot="alert-dialog-overlay"
        forceRender
        className={`${modal.overlay} ${styles.overlay}`}
      />
      <AlertParts.Popup
        {...{ [MODAL_GESTURE_BOUNDARY]: '' }}
        data-slot="alert-dialog-content"
        data-size={size}
        data-mobile-presentation="compact"
        aria-modal="true"
        className={[modal.box, styles.box, className].filter(Boolean).join(' ')}
        {...popup}
      />
    </AlertParts.Portal>
  );
}

/** The question's buttons, the one that does it last. */
export function AlertDialogFooter({ children }: { children: ReactNode }) {
  return <footer className={`${modal.footer} ${styles.footer}`}>{children}</footer>;
}

interface ConfirmDialogProps {
  open: boolean;
  title: ReactNode;
  /** What the action does, and whether it can be undone. */
  children?: ReactNode;
  icon?: ReactNode;
  confirmLabel: string;
  cancelLabel?: string;
  danger?: boolean;
  /** While its promise runs the dialog stays and waits; a failure is shown in it. */
  onConfirm: () => unknown;
  /**
   * Called on cancel, on a dismissal while nothing runs, and after the action succeeds. The dialog
   * does not close itself: the owner has to set `open` to false in response.
   */
  onClose: () => void;
  /** It is gone, and the focus back where it was. */
  onClosed?: () => void;
}

/** Asks before an action and carries it out. */
export function ConfirmDialog({ open, onClose, onClosed, ...question }: ConfirmDialogProps) {
  // A ref, since `onOpenChange` needs the current value at the moment of the event and nothing
  // here is drawn from it. `Question` sets it while the action runs, and Escape is then ignored.
  const busy = useRef(false);
  // Gets the focus on opening, so Enter confirms straight away, for dangerous actions too.
  const confirmButton = useRef<HTMLButtonElement>(null);
  return (
    <AlertDialog
      open={open}
      onOpenChange={() => !busy.current && onClose()}
      onOpenChangeComplete={(isOpen) => !isOpen && onClosed?.()}
    >
      <AlertDialogContent initialFocus={confirmButton}>
        <Question {...question} onClose={onClose} busyRef={busy} confirmButton={confirmButton} />
      </AlertDialogContent>
    </AlertDialog>
  );
}

interface QuestionProps extends Omit<ConfirmDialogProps, 'open' | 'onClosed'> {
  busyRef: RefObject<boolean>;
  confirmButton: RefObject<HTMLButtonElement | null>;
}

/** Exists for one opening of the dialog, and with it the action's failure. */
function Question({ busyRef, confirmButton, ...props }: QuestionProps) {
  // The same fact as `busyRef`, kept as state because the buttons have to be redrawn with it.
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const isLeft = useIsLeft();
  useEffect(
    () => () => {
      // The ref belongs to `ConfirmDialog`, which outlives this component. If the owner closes the
      // dialog during an action and the flag stayed set, the next opening could not be dismissed
      // with Escape.
      busyRef.current = false;
    },
    [busyRef],
  );

  // `await` also takes an action that returns no promise, and one that throws at once ends in the
  // same `catch`. An earlier failure is cleared first, so a second attempt does not run under the
  // old message.
  async function confirm() {
    busyRef.current = true;
    setBusy(true);
    setFailure(null);
    try {
      await props.onConfirm();
      // If the question has gone in the meantime, the owner has already closed it, and a late
      // `onClose` could close a newer one.
      if (!isLeft()) props.onClose();
    } catch (error) {
      // The dialog stays open with the message, and the lines below free the buttons, so the user
      // can try again or cancel.
      setFailure(userErrorMessage(error));
    }
    // The cleanup has already reset the ref. By now a new opening may be running its own action,
    // and clearing the flag here would let that one be dismissed midway.
    if (isLeft()) return;
    busyRef.current = false;
    setBusy(false);
  }

  return (
    <>
      <div className={styles.question}>
        {props.icon && (
          <span className={styles.icon} data-danger={props.danger || undefined} aria-hidden="true">
            {props.icon}
          </span>
        )}
        <div>
          <AlertDialogTitle className={styles.title}>{props.title}</AlertDialogTitle>
          {props.children && (
            <AlertDialogDescription className={styles.description} render={<div />}>
              {props.children}
            </AlertDialogDescription>
          )}
        </div>
      </div>
      {failure && (
        <p role="alert" className={styles.failure}>
          {failure}
        </p>
      )}
      <AlertDialogFooter>
        <Button look="quiet" disabled={busy} onClick={props.onClose}>
          {props.cancelLabel ?? 'Отмена'}
        </Button>
        <Button
          ref={confirmButton}
          look={props.danger ? 'danger-solid' : 'primary'}
          busy={busy}
          onClick={confirm}
        >
          {props.confirmLabel}
        </Button>
      </AlertDialogFooter>
    </>
  );
}
