import { useAction } from '../core/forms/use-action';
import { useIsLeft } from '../core/forms/use-is-left';
import { absoluteApiUrl } from '../core/service-url';
import { genericActionFailureText, userErrorMessage } from '../core/user-error-message';
import { useMediaServices } from './media-services';

const failureText = (error: string) =>
  `Не удалось скачать файл. ${error === genericActionFailureText ? 'Попробуйте ещё раз.' : error}`;

/** Saves a file where the user wants it, and keeps what went wrong until the next try. */
export function useAttachmentSaving() {
  const services = useMediaServices();
  const isLeft = useIsLeft();
  const { busy, error, run } = useAction();
  return {
    saving: busy,
    failure: error && failureText(error),
    save: (url: string, name: string) =>
      run(async () => {
        try {
          await services.save(absoluteApiUrl(url) ?? url, name);
        } catch (failure) {
          // Large files take minutes: by now the user may be in another chat.
          if (isLeft()) services.showError?.(failureText(userErrorMessage(failure)));
          throw failure;
        }
      }),
  };
}
