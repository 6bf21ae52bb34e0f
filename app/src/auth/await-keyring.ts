import type { DesktopPlatform, PlatformWindow } from '@nadri/desktop-platform/platform';

/** The system may be asking for a password; after this time the user hears what the start waits for. */
const SILENT_WAIT_MS = 20_000;
const RETRY = 0;
const GO_ON = 1;

/**
 * Waits for the key that the system keeps. As long as a stored session needs it, the user decides whether to go on
 * without: they would look signed out.
 */
export async function awaitKeyring(
  { secretStore, dialogs }: Pick<DesktopPlatform, 'secretStore' | 'dialogs'>,
  isNeeded: () => boolean,
): Promise<void> {
  for (;;) {
    const answered = secretStore.ready();
    await settledWithin(answered, SILENT_WAIT_MS);
    if (secretStore.isEncryptionAvailable() || !isNeeded()) return;

    const opened = new AbortController();
    void answered.then(() => {
      if (secretStore.isEncryptionAvailable()) opened.abort();
    });
    const { button } = await dialogs
      .message({
        title: 'Хранилище ключей не отвечает',
        message: 'Не удалось прочитать сохранённый вход',
        detail:
          'Система не открыла хранилище ключей. Разблокируйте его и попробуйте снова, иначе придётся войти заново.',
        buttons: ['Повторить', 'Продолжить без входа'],
        defaultId: RETRY,
        cancelId: GO_ON,
        signal: opened.signal,
      })
      .catch((error) => {
        console.error('[Desktop] Failed to show a message', error);
        return { button: GO_ON };
      });
    if (button !== RETRY || secretStore.isEncryptionAvailable()) return;
  }
}

/** For a sign-in without a key: it can't be kept, nor can the keys of protected chats, which then don't work. */
export async function askForKeyring(
  { secretStore, dialogs }: Pick<DesktopPlatform, 'secretStore' | 'dialogs'>,
  parent: PlatformWindow | null,
): Promise<void> {
  while (!secretStore.isEncryptionAvailable()) {
    const { button } = await dialogs
      .message({
        title: 'Хранилище ключей не отвечает',
        message: 'Защищённые чаты на этом компьютере недоступны',
        detail:
          'Система не открыла хранилище ключей. Разблокируйте его и попробуйте снова, иначе Nadri не сможет хранить ключи переписки, а после перезапуска придётся войти заново.',
        buttons: ['Повторить', 'Продолжить'],
        defaultId: RETRY,
        cancelId: GO_ON,
        ...(parent && { parent }),
      })
      .catch((error) => {
        console.error('[Desktop] Failed to show a message', error);
        return { button: GO_ON };
      });
    if (button !== RETRY) return;
    await secretStore.ready();
  }
}

async function settledWithin(promise: Promise<void>, milliseconds: number): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeIsUp = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, milliseconds);
  });
  await Promise.race([promise, timeIsUp]);
  clearTimeout(timer);
}
