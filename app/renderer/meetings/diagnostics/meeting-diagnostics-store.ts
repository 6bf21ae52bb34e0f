import { saveBlob } from '../../platform/browser/save-blob';

const STORAGE_KEY = 'nadri.meeting-video-diagnostics.v1';

/** Returns the running journal as JSON text. */
type Snapshot = () => string;

let live: Snapshot | null = null;
let finished: string | null = null;
const listeners = new Set<() => void>();

export function journalStarted(snapshot: Snapshot): void {
  live = snapshot;
}

/** Keeps the journal for its download after the meeting. */
export function journalFinished(snapshot: Snapshot): void {
  finished = snapshot();
  if (live === snapshot) live = null;
  try {
    sessionStorage.setItem(STORAGE_KEY, finished);
  } catch {
    // It stays in memory.
  }
  for (const listener of [...listeners]) {
    try {
      listener();
    } catch (error) {
      console.warn('[meeting-diagnostics] a listener failed', error);
    }
  }
}

/** The listener is called when a journal has ended. Returns a function that unsubscribes it. */
export function subscribeMeetingDiagnostics(listener: () => void): () => void {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

export const hasMeetingDiagnostics = (): boolean => live !== null || finished !== null;

export const meetingDiagnosticsJson = (): string | null => live?.() ?? finished;

/** Returns false when there is nothing to save. */
export function downloadMeetingDiagnostics(): boolean {
  const text = meetingDiagnosticsJson();
  if (text === null) return false;
  saveBlob(new Blob([text], { type: 'application/json' }), 'nadri-meeting-diagnostics.json');
  return true;
}
