import { Download } from 'lucide-react';
import { useState } from 'react';
import { shownFileName } from '../content/file-name';
import type { MessageAttachment } from '../content/register-encrypted-attachment';
import { formatMaterialSize } from '../content/shared-material';
import { absoluteApiUrl } from '../core/service-url';
import { userErrorMessage } from '../core/user-error-message';
import { Button } from '../ui/button';
import { FileCard } from '../ui/file-card';
import styles from './attachment-file-cards.module.css';
import type { AttachmentViewProps } from './attachment-view';
import { useMediaServices } from './media-services';

export function AttachmentFileCards({ attachments }: AttachmentViewProps) {
  return attachments.map((attachment) => <AttachmentFileCard key={attachment.id} attachment={attachment} />);
}

function AttachmentFileCard({ attachment }: { attachment: MessageAttachment }) {
  const { url, originalName, size, missingAt } = attachment;
  const services = useMediaServices();
  const name = shownFileName(originalName);
  const [saving, setSaving] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const sizeText = size ? formatMaterialSize(size) : '';

  if (missingAt) {
    return (
      <div className={styles.missing}>
        <FileCard name={name} detail={['Вложение недоступно', sizeText].filter(Boolean).join(' · ')} />
      </div>
    );
  }

  async function save() {
    setSaving(true);
    setFailure(null);
    try {
      await services.save(absoluteApiUrl(url)!, name);
    } catch (error) {
      setFailure(userErrorMessage(error));
    }
    setSaving(false);
  }

  return (
    <div className={styles.file}>
      <FileCard name={name} detail={sizeText} onOpen={saving ? undefined : save}>
        <Button look="icon" busy={saving} aria-label={`Скачать ${name}`} onClick={save}>
          <Download size={18} aria-hidden="true" />
        </Button>
      </FileCard>
      {failure && (
        <p role="alert" className={styles.failure}>
          Не удалось скачать файл. {failure}
        </p>
      )}
    </div>
  );
}
