export type KeyStorage = Pick<Storage, 'length' | 'key' | 'getItem' | 'setItem' | 'removeItem'>;

const DRAFT_PREFIX = 'nadri:draft:v1:';

export function legacyPurgeMarkerKey(userId: string): string {
  return `nadri:legacy-history-purged:v1:${userId}`;
}

export function legacyDraftPrefix(userId: string): string {
  return `${DRAFT_PREFIX}${userId}:`;
}

/** Also true when the storage cannot be read: plain drafts then stop rather than write blindly. */
export function isLegacyHistoryPurged(storage: Pick<Storage, 'getItem'>, userId: string): boolean {
  try {
    return storage.getItem(legacyPurgeMarkerKey(userId)) !== null;
  } catch {
    return true;
  }
}

function removeKeys(storage: KeyStorage, isUnwanted: (key: string) => boolean): void {
  // Backwards, since removing a key moves those behind it.
  for (let index = storage.length - 1; index >= 0; index -= 1) {
    const key = storage.key(index);
    if (key !== null && isUnwanted(key)) storage.removeItem(key);
  }
}

export function removeLegacyDrafts(storage: KeyStorage, userId: string): void {
  const prefix = legacyDraftPrefix(userId);
  removeKeys(storage, (key) => key.startsWith(prefix));
}

/** Another account was signed in on this device, and its session ended while the application did not run. */
export function removeDraftsOfOthers(storage: KeyStorage, userId: string): void {
  const prefix = legacyDraftPrefix(userId);
  removeKeys(storage, (key) => key.startsWith(DRAFT_PREFIX) && !key.startsWith(prefix));
}

/** Removes what is left on this device of the account's plain chats. A run that failed may be repeated. */
export async function runLegacyHistoryPurge(
  storage: KeyStorage,
  userId: string,
  purgeResources: () => Promise<unknown>,
): Promise<void> {
  storage.setItem(legacyPurgeMarkerKey(userId), 'pending');
  removeLegacyDrafts(storage, userId);
  await purgeResources();
  // Drafts written meanwhile.
  removeLegacyDrafts(storage, userId);
  storage.setItem(legacyPurgeMarkerKey(userId), 'complete');
}
