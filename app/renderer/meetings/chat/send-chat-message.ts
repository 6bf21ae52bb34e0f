/*
 * Posts one chat message as a form and turns failures into errors that can be shown to the user.
 */
import { UserError } from '../../core/user-error';
import { fetchFromMeetings, MeetingHttpError, refusal } from '../meeting-request';

/**
 * Covers the upload of the image as well as the wait for the answer.
 */
const LIMIT_MS = 60_000;

/** A message that is on its way. Sent again with the same id, it is stored only once. */
export interface MeetingChatOutgoing {
  readonly id: string;
  readonly text: string;
  readonly file: File | null;
}

export async function sendMeetingChatMessage(
  link: string,
  leaveToken: string,
  { id, text, file }: MeetingChatOutgoing,
  signal: AbortSignal,
): Promise<void> {
  const body = new FormData();
  body.set('id', id);
  body.set('text', text);
  // Without a picture the field is left out, not sent empty.
  if (file) body.set('image', file);
  try {
    const response = await fetchFromMeetings(`/${link}/chat`, leaveToken, {
      method: 'POST',
      body,
      signal: AbortSignal.any([signal, AbortSignal.timeout(LIMIT_MS)]),
    });
    if (!response.ok) throw await refusal(response, 'Не удалось отправить сообщение');
  } catch (cause) {
    // A MeetingHttpError passes unchanged. Everything else, including the caller's abort and the
    // time limit, becomes the network message with its cause attached.
    if (cause instanceof MeetingHttpError) throw cause;
    throw new UserError('Не удалось отправить. Проверьте сеть и повторите.', { cause });
  }
}
