/*
 * Lists attachments as file cards that save the file when opened or when their button is pressed.
 * Each card has its own saving state, so one download neither blocks nor marks the others. An
 * attachment with `missingAt` gets a card without any action.
 */
import { Download } from 'lucide-react';
import { shownFileName } from '../content/file-name';
import type { MessageAttachment } from '../content/register-encrypted-attachment';
import { formatMaterialSize } from '../content/shared-material';
import { Button } from '../ui/button';
import { FileCard } from '../ui/file-card';
import styles from './attachment-file-cards.module.css';
import type { AttachmentViewProps } from './attachment-view';
import { useAttachmentSaving } from './use-attachment-saving';

export function AttachmentFileCards({ attachments }: AttachmentViewProps) {
  return attachments.map((attachment) => <AttachmentFileCard key={attachment.id} attachment={attachment} />);
}

function AttachmentFileCard({ attachment }: { attachment: MessageAttachment }) {
  const { url, originalName, size, missingAt } = attachment;
  const name = shownFileName(originalName);
  // Called before the early return below, because hooks must run in the same order at each
  // rendering.
  const { saving, failure, save } = useAttachmentSaving();
  // An unknown size and a size of 0 both give an empty text, which the missing card filters out
  // together with its separator.
  const sizeText = size ? formatMaterialSize(size) : '';

  if (missingAt) {
    return (
      <div className={styles.missing}>
        <FileCard name={name} detail={['Вложение недоступно', sizeText].filter(Boolean).join(' · ')} />
      </div>
    );
  }

  // While saving, the card gets no `onOpen`, so a second click on it can't start the same download
  // again.
  const saveFile = () => void save(url, name);
  return (
    <div className={styles.file}>
      <FileCard name={name} detail={sizeText} onOpen={saving ? undefined : saveFile}>
        <Button look="icon" busy={saving} aria-label={`Скачать ${name}`} onClick={saveFile}>
          <Download size={18} aria-hidden="true" />
        </Button>
      </FileCard>
      {failure && (
        <p role="alert" className={styles.failure}>
          {failure}
        </p>
      )}
    </div>
  );
}
