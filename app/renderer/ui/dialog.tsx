// Before the sheets that refine it.
import './modal.module.css';

import { Dialog as DialogParts } from '@base-ui/react/dialog';
import { X } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { AreaBoundary } from './area-boundary';
import { Button } from './button';
import styles from './dialog.module.css';
import { MODAL_GESTURE_BOUNDARY } from './gesture-boundary';
import { usePopupLayer } from './layers';
import modal from './modal.module.css';

type DialogProps = Omit<DialogParts.Root.Props, 'actionsRef' | 'modal'>;

export function Dialog(props: DialogProps) {
  return <DialogParts.Root {...props} {...usePopupLayer(true, props)} />;
}

export const DialogTrigger = DialogParts.Trigger;
export const DialogClose = DialogParts.Close;

interface DialogContentProps extends Omit<ComponentProps<typeof DialogParts.Popup>, 'className'> {
  /** Widens the box; `--dialog-padding` changes the space around its content. */
  className?: string;
  overlayClassName?: string;
  showCloseButton?: boolean;
  /** What the close button is called; another one may have this name. */
  closeLabel?: string;
  /** Darkens the page also when the dialog was opened from within another one. */
  forceOverlay?: boolean;
  /** How the dialog lies on phone-size screens. */
  mobilePresentation?: 'compact' | 'form' | 'full-height' | 'fullscreen';
}

export function DialogContent({
  className,
  overlayClassName,
  showCloseButton = true,
  closeLabel = 'Закрыть',
  forceOverlay = false,
  mobilePresentation = 'compact',
  children,
  ...popup
}: DialogContentProps) {
  return (
    // Not within the dialog that it belongs to, over which another one may lie by now.
    <DialogParts.Portal container={document.body}>
      <DialogParts.Backdrop
        data-slot="dialog-overlay"
        forceRender={forceOverlay}
        className={[modal.overlay, styles.overlay, overlayClassName].filter(Boolean).join(' ')}
      />
      <DialogParts.Popup
        {...{ [MODAL_GESTURE_BOUNDARY]: '' }}
        data-slot="dialog-content"
        data-mobile-presentation={mobilePresentation}
        aria-modal="true"
        className={[modal.box, styles.box, className].filter(Boolean).join(' ')}
        {...popup}
      >
        <div className={styles.body}>
          <AreaBoundary>{children}</AreaBoundary>
        </div>
        {showCloseButton && (
          <DialogParts.Close
            data-slot="dialog-close"
            className={styles.close}
            render={<Button look="icon" />}
          >
            <X size={18} aria-hidden="true" />
            <span className="visually-hidden">{closeLabel}</span>
          </DialogParts.Close>
        )}
      </DialogParts.Popup>
    </DialogParts.Portal>
  );
}

/** The dialog's name and, under it, what it is for. */
export function DialogHeader({ title, children }: { title: ReactNode; children?: ReactNode }) {
  return (
    <header className={styles.header}>
      <DialogParts.Title className={styles.title}>{title}</DialogParts.Title>
      {children && (
        <DialogParts.Description className={styles.description}>{children}</DialogParts.Description>
      )}
    </header>
  );
}

/** The dialog's buttons, the main one last. */
export function DialogFooter({ children }: { children: ReactNode }) {
  return <footer className={modal.footer}>{children}</footer>;
}
