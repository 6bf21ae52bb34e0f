/**
 * Remembers the last marker by runtime, account and key, and tells an account's listeners when one
 * changes. Subscribing creates the account's entry; without it setContactMarker drops the value,
 * so the first value after that is a silent baseline. The entry goes with its last listener.
 */
interface ContactMarkers {
  readonly listeners: Set<() => void>;
  readonly markers: Map<string, string>;
}

const contactMarkers = new WeakMap<object, Map<string, ContactMarkers>>();

/** Calls the listener when a contact's fingerprint, status or revision, or the set of pins, changes from its first known value. */
export function subscribeContactMarkers(runtime: object, userId: string, listener: () => void): () => void {
  const accounts = contactMarkers.get(runtime) ?? new Map<string, ContactMarkers>();
  contactMarkers.set(runtime, accounts);
  const entry = accounts.get(userId) ?? { listeners: new Set(), markers: new Map() };
  accounts.set(userId, entry);
  entry.listeners.add(listener);
  return () => {
    entry.listeners.delete(listener);
    // A late second call must not delete an entry that a newer subscription has made.
    if (!entry.listeners.size && accounts.get(userId) === entry) accounts.delete(userId);
  };
}

export function setContactMarker(runtime: object, userId: string, key: string, value: string): void {
  const entry = contactMarkers.get(runtime)?.get(userId);
  if (!entry) return;
  const previous = entry.markers.get(key);
  entry.markers.set(key, value);
  if (previous === undefined || previous === value) return;
  // A copy, since a listener may unsubscribe or subscribe during the loop.
  for (const listener of [...entry.listeners]) listener();
}
