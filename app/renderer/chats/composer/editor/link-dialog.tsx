/*
 * Asks for a link's address in a dialog and hands it to `onApply`, either checked and encoded or
 * empty to remove the link. The form keeps the typed text and whether it was refused, and a
 * refused address leaves the dialog open with an error. Applying doesn't close the dialog: the
 * parent does that through `open`.
 */
import { type RefObject, useState } from 'react';
import { isSafeMessageLink } from '../../../content/markdown/document';
import { Button } from '../../../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../../ui/dialog';
import { Field } from '../../../ui/field';
import styles from './textarea-menu.module.css';

interface LinkDialogProps {
  open: boolean;
  finalFocus: RefObject<HTMLElement | null>;
  /** An empty address takes the link away. */
  onApply: (address: string) => void;
  /**
   * Called on dismissal and by the cancel button, but not after `onApply`.
   */
  onClose: () => void;
}

export function LinkDialog({ open, finalFocus, onApply, onClose }: LinkDialogProps) {
  return (
    <Dialog open={open} onOpenChange={(next) => !next && onClose()}>
      <DialogContent finalFocus={finalFocus}>
        <DialogHeader title="Ссылка">Адрес для выделенного текста</DialogHeader>
        <AddressForm onApply={onApply} onClose={onClose} />
      </DialogContent>
    </Dialog>
  );
}

function AddressForm({ onApply, onClose }: Pick<LinkDialogProps, 'onApply' | 'onClose'>) {
  const [address, setAddress] = useState('https://');
  const [isRefused, setRefused] = useState(false);

  function submit() {
    // An empty field is refused, because an empty address means removal to `onApply`, and only the
    // button for that passes it.
    if (!address || !isSafeMessageLink(address)) return setRefused(true);
    // A parenthesis would end the link's markup.
    onApply(address.replaceAll('(', '%28').replaceAll(')', '%29'));
  }

  return (
    <form
      className={styles.form}
      noValidate
      onSubmit={(event) => {
        event.preventDefault();
        // React events bubble through the component tree, even out of a portal, so a form around
        // the dialog would otherwise get this submit too.
        event.stopPropagation();
        submit();
      }}
    >
      <Field
        label="Адрес ссылки"
        value={address}
        error={isRefused ? 'Введите адрес https://, http:// или mailto:' : undefined}
        onChange={(event) => {
          setAddress(event.target.value);
          // The error goes away with the next change, and the address is checked again only on
          // submit.
          setRefused(false);
        }}
      />
      <DialogFooter>
        <Button look="quiet" onClick={onClose}>
          Отмена
        </Button>
        <Button onClick={() => onApply('')}>Убрать ссылку</Button>
        <Button type="submit" look="primary">
          Применить ссылку
        </Button>
      </DialogFooter>
    </form>
  );
}
