/** What these functions need of a message: it may be shown under a local id before the service gives it one. */
export interface ListedMessage {
  id: string;
  serverId?: string;
  clientMessageId?: string;
}

export interface MessageKey {
  messageId?: string;
  clientMessageId?: string;
}

function matches(message: ListedMessage, id: string | undefined): boolean {
  return id !== undefined && (message.id === id || message.serverId === id);
}

export function findMessageIndex(messages: readonly ListedMessage[], key: MessageKey): number {
  return messages.findIndex(
    (message) =>
      matches(message, key.messageId) ||
      (!!key.clientMessageId && message.clientMessageId === key.clientMessageId),
  );
}

/** Changes the message that the key names, or appends a new one. */
export function upsertMessage<Message extends ListedMessage>(
  messages: readonly Message[],
  key: MessageKey,
  make: (existing?: Message) => Message,
): Message[] {
  const index = findMessageIndex(messages, key);
  return index < 0 ? [...messages, make()] : messages.with(index, make(messages[index]));
}

/**
 * A freshly loaded page in place of the list: what the service does not know yet, as `keep` decides, stays behind
 * the loaded messages.
 */
export function mergeLoadedMessages<Message extends ListedMessage>(
  local: readonly Message[],
  loaded: readonly Message[],
  keep: (message: Message) => boolean,
  pendingSend?: Message | null,
): Message[] {
  const merged = loaded.map((message) => {
    const known = local.find((candidate) => matches(candidate, message.id));
    return known ? { ...known, ...message } : message;
  });
  const loadedIds = new Set(loaded.map((message) => message.id));
  const kept = local.filter(
    ({ id, serverId }) => !loadedIds.has(id) && !(serverId !== undefined && loadedIds.has(serverId)),
  );
  const result = [...merged, ...kept.filter(keep)];
  if (!pendingSend) return result;
  const { id, serverId, clientMessageId } = pendingSend;
  const shown = findMessageIndex(result, { messageId: serverId || id, clientMessageId }) >= 0;
  return shown ? result : [...result, pendingSend];
}

export function mergeMessagesById<Message extends ListedMessage>(
  base: readonly Message[],
  updates: readonly Message[],
): Message[] {
  return updates.reduce<Message[]>(
    (messages, update) =>
      upsertMessage(messages, { messageId: update.id }, (existing) => ({ ...existing, ...update })),
    [...base],
  );
}

/** Answers the same list when none of the older messages is new, so that nothing is drawn again. */
export function prependOlderMessages<Message extends ListedMessage>(
  current: Message[],
  older: readonly Message[],
): Message[] {
  const known = new Set(current.flatMap(({ id, serverId }) => [id, serverId]));
  const added = older.filter((message) => !known.has(message.id));
  return added.length > 0 ? [...added, ...current] : current;
}

const TEMPORARY_SUFFIX_LENGTH = 6;

/** The id of a message bubble until the service has given one. */
export function tempMessageId(): string {
  const digits = Math.random().toString(36);
  return `temp-${Date.now()}-${digits.slice(2, 2 + TEMPORARY_SUFFIX_LENGTH)}`;
}
