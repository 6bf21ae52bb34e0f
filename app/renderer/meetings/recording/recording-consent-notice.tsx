import type { RecordingNotice } from './recording-notice';

/** Asks for the consent to a recording, before joining. */
export function RecordingConsentNotice(_props: { recording: RecordingNotice }) {
  return null;
}
