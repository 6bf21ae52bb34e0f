/** What the user chose for the notifications of this computer. */
const PREVIEWS_KEY = 'nadri:notification-previews';
const SOUNDS_KEY = 'nadri:notification-message-sounds';

type ReadStorage = Pick<Storage, 'getItem'>;

/** Whether notifications carry the message's text. */
export function areMessagePreviewsShown(storage: ReadStorage = localStorage): boolean {
  return storage.getItem(PREVIEWS_KEY) !== 'hidden';
}

export function setMessagePreviewsShown(shown: boolean): void {
  localStorage.setItem(PREVIEWS_KEY, shown ? 'shown' : 'hidden');
}

export function messageSoundsEnabled(): boolean {
  return localStorage.getItem(SOUNDS_KEY) !== 'disabled';
}

export function setMessageSoundsEnabled(enabled: boolean): void {
  localStorage.setItem(SOUNDS_KEY, enabled ? 'enabled' : 'disabled');
}
