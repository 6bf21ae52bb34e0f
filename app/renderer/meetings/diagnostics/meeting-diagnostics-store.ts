/** The listener is called when a journal has ended. Returns a function that unsubscribes it. */
export function subscribeMeetingDiagnostics(_listener: () => void): () => void {
  return () => {};
}

export const hasMeetingDiagnostics = (): boolean => false;

/** Returns false when there is nothing to save. */
export const downloadMeetingDiagnostics = (): boolean => false;
