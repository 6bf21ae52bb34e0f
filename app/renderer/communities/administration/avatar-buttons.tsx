/*
 * Shows the upload button of an avatar and, if there is one, the button that removes it. A click
 * on upload is passed through a ref to the file chooser, and the caller gets the chosen file and
 * does the work.
 */
import { useRef } from 'react';
import { Button } from '../../ui/button';
import { AVATAR_TYPES, FileChooser } from '../../ui/file-chooser';

interface AvatarButtonsProps {
  hasAvatar: boolean;
  busy: boolean;
  uploadLabel: string;
  onUpload: (file: File) => void;
  onRemove: () => void;
}

export function AvatarButtons({ hasAvatar, busy, uploadLabel, onUpload, onRemove }: AvatarButtonsProps) {
  const picker = useRef<HTMLInputElement>(null);
  return (
    <div>
      <FileChooser
        ref={picker}
        aria-label="Файл аватара"
        accept={AVATAR_TYPES}
        onChoose={([file]) => onUpload(file)}
      />
      <Button small busy={busy} onClick={() => picker.current?.click()}>
        {uploadLabel}
      </Button>
      {hasAvatar && (
        <Button small look="quiet" disabled={busy} onClick={onRemove}>
          Удалить
        </Button>
      )}
    </div>
  );
}
