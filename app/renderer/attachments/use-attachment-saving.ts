import { useAction } from '../core/forms/use-action';
import { absoluteApiUrl } from '../core/service-url';
import { genericActionFailureText } from '../core/user-error-message';
import { useMediaServices } from './media-services';

/** Saves a file where the user wants it, and keeps what went wrong until the next try. */
export function useAttachmentSaving() {
  const services = useMediaServices();
  const { busy, error, run } = useAction();
  const reason = error === genericActionFailureText ? 'Попробуйте ещё раз.' : error;
  return {
    saving: busy,
    failure: error && `Не удалось скачать файл. ${reason}`,
    save: (url: string, name: string) => run(() => services.save(absoluteApiUrl(url) ?? url, name)),
  };
}
