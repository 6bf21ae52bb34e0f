/*
 * Defines how recordings from the service are read, what each state means for the interface, and
 * how a file is downloaded. The panel and MeetingRecordings share these definitions, so a state's
 * label, whether it counts as running and whether it offers a file are decided in one table.
 */
import { flag, id, oneOf, optional, or, type Read, record, string, time } from '@nadri/api-client/reading';
import { saveBlob } from '../../platform/browser/save-blob';
import { fetchFromMeetings, refusal } from '../meeting-request';

/**
 * Only 'audio' is matched by name; 'video' is the alternative.
 */
export const recordingMode = or(oneOf('audio'), 'video');
export type RecordingMode = Read<typeof recordingMode>;

export const meetingRecording = record({
  id,
  mode: recordingMode,
  /** A newer service may have others than `RECORDING_STATES`. */
  state: or(id, ''),
  /** Written for the user. */
  failure: optional(string),
  /** Nobody knows yet whether the recorder has stopped. */
  captureMayContinue: flag,
  createdAt: time,
  /** When the file is deleted. */
  expiresAt: time,
});
export interface MeetingRecording extends Read<typeof meetingRecording> {}

interface RecordingStateInfo {
  readonly label: string;
  readonly isActive?: true;
  readonly hasFile?: true;
}

/**
 * Keyed by plain strings, so a lookup can give undefined and callers use `?.`. 'processing' still
 * counts as active, which keeps a new request from being offered until the file is saved.
 */
export const RECORDING_STATES: Readonly<Record<string, RecordingStateInfo>> = {
  consenting: { label: 'Ожидаем согласие всех участников', isActive: true },
  starting: { label: 'Сервис записи запускается', isActive: true },
  active: { label: 'Идёт запись', isActive: true },
  stopping: { label: 'Запись останавливается', isActive: true },
  processing: { label: 'Файл сохраняется', isActive: true },
  ready: { label: 'Запись готова', hasFile: true },
  partial: { label: 'Запись сохранена не полностью', hasFile: true },
  failed: { label: 'Запись не удалась' },
  deleting: { label: 'Запись удаляется' },
  deleted: { label: 'Запись удалена' },
};

export const CAPTURE_MAY_CONTINUE = 'Остановка рекордера ещё проверяется. Медиа может записываться.';

export const meetingRecordingModeLabel = (mode: string): string =>
  mode === 'audio' ? 'Только звук' : 'Звук и видео';

/** Within a sentence. */
export const modeInText = (mode: string): string =>
  meetingRecordingModeLabel(mode).toLocaleLowerCase('ru-RU');

export async function downloadRecording({ id, mode }: MeetingRecording, token: string | null): Promise<void> {
  const response = await fetchFromMeetings(`/recordings/${id}/file`, token);
  // Thrown before anything is saved; MeetingRecordings turns it into the error shown in the panel.
  if (!response.ok) throw await refusal(response, 'Файл недоступен');
  // For id 'r1' in 'audio' mode the name is `meeting-r1.ogg`.
  saveBlob(await response.blob(), `meeting-${id}.${mode === 'audio' ? 'ogg' : 'mp4'}`);
}
