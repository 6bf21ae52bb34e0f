import { useRef } from 'react';
import { Button } from '../../ui/button';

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
      <input
        ref={picker}
        type="file"
        hidden
        aria-label="Файл аватара"
        accept="image/jpeg,image/png,image/webp,image/gif"
        onChange={({ target }) => {
          const file = target.files?.[0];
          if (file) onUpload(file);
          // The same file may be chosen again.
          target.value = '';
        }}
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
