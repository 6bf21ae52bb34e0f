import { useState } from 'react';
import { absoluteApiUrl } from '../core/service-url';
import { genericActionFailureText, userErrorMessage } from '../core/user-error-message';
import { useMediaServices } from './media-services';

/** Saves a file where the user wants it, and keeps what went wrong until the next try. */
export function useAttachmentSaving() {
  const services = useMediaServices();
  const [saving, setSaving] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const save = async (url: string, name: string) => {
    if (saving) return;
    setSaving(true);
    setFailure(null);
    try {
      await services.save(absoluteApiUrl(url) ?? url, name);
    } catch (error) {
      const reason = userErrorMessage(error);
      const isKnown = reason !== genericActionFailureText;
      setFailure(`Не удалось скачать файл. ${isKnown ? reason : 'Попробуйте ещё раз.'}`);
    }
    setSaving(false);
  };
  return { saving, failure, save };
}
