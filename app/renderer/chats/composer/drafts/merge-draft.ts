import type { DraftVersion } from '@nadri/api-client';
import {
  type DraftEntry,
  type DraftServerState,
  type DraftValue,
  sameDraftValue,
} from '../../../content/draft-value';

/*
 * What can become of one chat's draft. It is always one of these:
 *
 * saved   | not `dirty`            | the service has what is here
 * unsaved | `dirty`, no `conflict` | the service gets it next
 * asked   | `dirty` and `conflict` | the user chooses, and nothing goes to the service until then
 */

/** Each keystroke stores them; only the last few can still be on their way. */
export const KEPT_VERSIONS = 32;

export const isUnsaved = ({ dirty, conflict }: DraftEntry): boolean => dirty && !conflict;

export const written = (entry: DraftEntry, local: DraftValue | null): DraftEntry => ({
  ...entry,
  local,
  mutationId: crypto.randomUUID(),
  dirty: true,
});

/** With a newer state of the service, which also tells what became of the last write. */
const withServer = ({ conflict: _, writing: __, ...entry }: DraftEntry, server: DraftServerState) => ({
  ...entry,
  server,
});

export const taken = (entry: DraftEntry, server: DraftServerState): DraftEntry => ({
  ...withServer(entry, server),
  local: server.value,
  mutationId: server.mutationId,
  dirty: false,
});

/** After the service has told what it has. The same object if that is nothing new. */
export function merged(entry: DraftEntry, server: DraftServerState, isBeingWritten: boolean): DraftEntry {
  const { conflict, ...rest } = entry;
  const known = entry.server;
  const isKnown = server.revision === known.revision && server.mutationId === known.mutationId;
  if (isKnown || server.revision < known.revision) return entry;
  if (conflict && server.revision < conflict.revision) {
    // An answer that comes late: another device has gone on from what was written here.
    return merged(merged(rest, server, isBeingWritten), conflict, isBeingWritten);
  }
  const here = afterRestore(entry, server);
  const end = outcome(here, server, isBeingWritten);
  if (end === 'take') return taken(here, server);
  if (end === 'ask') return { ...here, conflict: server, dirty: true };
  const isThere = server.mutationId === here.mutationId || (!server.value && !here.local);
  // For example when the service has stored a text of the last run only after the user deleted it here.
  const dirty = !isThere && (here.dirty || !sameDraftValue(server.value, here.local));
  return { ...withServer(here, server), dirty };
}

/** Whoever has restored the account since may have written without being able to read what is here. */
function afterRestore(entry: DraftEntry, { value, groupId }: DraftServerState): DraftEntry {
  const { local, dirty, server } = entry;
  if (!local || dirty || !groupId) return entry;
  // Nor can anybody read that draft any more: what is here takes its place.
  if (!value) return written(entry, local);
  const isRead = !server.groupId || server.groupId === groupId || value.text.startsWith(local.text);
  return isRead ? entry : { ...entry, dirty: true };
}

/** What becomes of the version here when the service has another one. */
function outcome(
  entry: DraftEntry,
  server: DraftServerState,
  isBeingWritten: boolean,
): 'keep' | 'take' | 'ask' {
  const { local, dirty, mutationId, writing, server: known, conflict } = entry;
  if (server.mutationId === mutationId || isOwn(entry, server)) return 'keep';
  if (!local || sameDraftValue(local, server.value)) return 'take';
  if (server.value) return dirty || isBeingWritten ? 'ask' : 'take';
  // With a group there still is a draft, but nobody can read it any more: it is no other version to choose.
  if (server.groupId) return 'keep';
  // Another device has gone on from this text, and has sent or deleted it since: there is nothing left to choose.
  const isEnded = known.mutationId === mutationId && !!conflict?.value?.text.startsWith(local.text);
  if (!dirty || isEnded) return 'take';
  // The service may have had the text itself, and it may be what has been sent: two changes, not one.
  const mayBeSent = [writing, known.mutationId].includes(mutationId) && server.revision > known.revision + 1;
  // Otherwise a draft that is gone is no other version to choose: taking it would only delete what is written here.
  return mayBeSent ? 'ask' : 'keep';
}

/** Whether the service's state comes from this device, or says what it said before: drafts are encrypted again for new keys. */
function isOwn(entry: DraftEntry, { mutationId, revision, value }: DraftServerState): boolean {
  return (
    (value !== null && sameDraftValue(value, entry.server.value)) ||
    mutationId === entry.writing ||
    !!entry.queuedMutations?.includes(mutationId) ||
    (value === null && !!entry.queuedVersions?.some((version) => revision === version.revision + 1))
  );
}

/** Before the service gets the version here: the answer may be lost. */
export function beingSaved(entry: DraftEntry): DraftEntry {
  const { writing, mutationId } = entry;
  // The answer to the one before was lost, so the service may have stored it.
  return { ...(writing ? withOwn(entry, writing) : entry), writing: mutationId };
}

/** Remembers a version written here, so that the service's copy isn't taken for another device's. */
export function withOwn(entry: DraftEntry, mutationId: string): DraftEntry {
  const others = (entry.queuedMutations ?? []).filter((id) => id !== mutationId);
  return { ...entry, queuedMutations: [...others, mutationId].slice(-KEPT_VERSIONS) };
}

/** After a message with this version is out or stored in the outbox. The same object if that was known. */
export function sent(
  entry: DraftEntry,
  mutationId: string,
  version: DraftVersion | undefined,
  isBeingWritten: boolean,
): DraftEntry {
  const { queuedMutations = [], queuedVersions = [] } = entry;
  const isCurrent = entry.mutationId === mutationId;
  const isVersionKnown = !version || queuedVersions.some((known) => known.mutationId === version.mutationId);
  if (!isCurrent && queuedMutations.includes(mutationId) && isVersionKnown) return entry;
  const { conflict, ...rest } = withOwn(entry, mutationId);
  const now = isCurrent ? written(rest, null) : rest;
  if (!isVersionKnown) now.queuedVersions = [...queuedVersions, version].slice(-KEPT_VERSIONS);
  return conflict ? merged(now, conflict, isBeingWritten) : now;
}
