/*
 * Fills a running service with people and conversations through its own HTTP interface. Signing up
 * yields one request function per person, which carries that person's access token, together with
 * a table of user ids. Playing a conversation then uses these functions line by line, in order,
 * and moves the time before each line. Requests run one after another, and a failed one throws,
 * which stops the rest.
 */
import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { MINUTE } from '../core/time';
import type { LocalService } from '../index';
import type { Line, Person, PersonName } from './conversations';
import type { Upload } from './media';
import { paintLandscape } from './pictures';

/** The demonstration runs on this machine only; anyone may try its accounts. */
export const DEMONSTRATION_PASSWORD = 'nadri-demo';

/**
 * Minutes before a line that names no pause of its own.
 */
const USUAL_PAUSE = 4;

export function emailOf(username: string): string {
  return `${username}@nadri.example`;
}

// biome-ignore lint/suspicious/noExplicitAny: the service's own answers
export type Ask = (method: string, path: string, body?: object) => Promise<any>;
export type People<Name extends string = PersonName> = Record<Name, Ask> & { ids: Record<Name, string> };

/**
 * Works through the people one at a time: registration returns the token that the profile and
 * avatar requests need, and the profile answer supplies the user id. Addresses are confirmed after
 * the loop, when everyone has registered.
 */
export async function signUp<Name extends string>(
  { origin, dataFolder }: LocalService,
  descriptions: Record<Name, Person>,
): Promise<People<Name>> {
  const people = { ids: {} } as People<Name>;
  for (const name of Object.keys(descriptions) as Name[]) {
    const { username, firstName, lastName, avatar } = descriptions[name];
    const { accessToken } = await askAs(origin)('POST', '/auth/register', {
      email: emailOf(username),
      password: DEMONSTRATION_PASSWORD,
      name: firstName,
      legalDocumentCodes: ['terms', 'personal-data-consent'],
    });
    const ask = askAs(origin, accessToken);
    // People share one object with the id table, so nobody may be called "ids": the request
    // function would replace the table.
    Object.assign(people, { [name]: ask });
    people.ids[name] = (await ask('PATCH', '/users/me', { username, firstName, lastName })).id;
    await ask('POST', '/users/me/avatar', pictureForm(`${username}.png`, avatar()));
  }
  // Confirms the addresses as usual, with the code at the end of each mail.
  const mailbox = join(dataFolder, 'mail');
  // Treats each file in the folder as a confirmation mail, so other mail must not be waiting
  // there. A file is removed after its code was accepted; a refusal throws and leaves it in place.
  for (const mail of readdirSync(mailbox)) {
    const token = readFileSync(join(mailbox, mail), 'utf8').trim().split('\n').at(-1);
    await askAs(origin)('POST', '/auth/verify-email', { token });
    rmSync(join(mailbox, mail));
  }
  return people;
}

/**
 * Binds the origin and, when given, a token. Without a token the request goes out without an
 * Authorization header, as registration and address confirmation need.
 */
function askAs(origin: string, accessToken?: string): Ask {
  return async (method, path, body) => {
    // A form must go out without an explicit content type, because fetch adds one with the
    // boundary that separates the parts.
    const isForm = body instanceof FormData;
    const response = await fetch(origin + path, {
      method,
      headers: {
        ...(accessToken ? { Authorization: `Bearer ${accessToken}` } : {}),
        ...(isForm ? {} : { 'Content-Type': 'application/json' }),
      },
      body: isForm ? body : body ? JSON.stringify(body) : null,
    });
    if (!response.ok) throw new Error(`${method} ${path}: ${response.status} ${await response.text()}`);
    // Expects JSON in every successful answer; an empty body would make the call fail.
    return response.json();
  };
}

/** Sends the lines so that the last one gets the given time. Each speaker reads the chat before writing. */
export async function play<Name extends string>(
  people: People<Name>,
  chatId: string,
  lines: readonly Line<Name>[],
  end: number,
  moveTo: (time: number) => void,
): Promise<void> {
  // The pause of the first line is ignored, since nothing precedes it. Three lines whose later two
  // have pauses of 20 and the usual 4 minutes start 24 minutes before the end.
  const pauses = lines.slice(1).map(({ after }) => (after ?? USUAL_PAUSE) * MINUTE);
  let time = end - pauses.reduce((sum, pause) => sum + pause, 0);
  const said: string[] = [];
  for (const [index, line] of lines.entries()) {
    if (index > 0) time += pauses[index - 1] ?? 0;
    // Comes before the requests of this line, so its uploads, message, edit and reactions all
    // follow the same move.
    moveTo(time);
    const speaker: Ask = people[line.from];
    // Uploads run in sequence, the picture first, so the attachment ids keep the order of the
    // files.
    const files = [...(line.picture ? [pictureUpload(line.picture)] : []), ...(line.files ?? [])];
    const attachmentIds: string[] = [];
    for (const file of files) {
      const answer = await speaker('POST', `/chats/${chatId}/attachments`, uploadForm(file));
      attachmentIds.push(answer.attachment.id);
    }
    await speaker('PATCH', `/chats/${chatId}/read`, {});
    const clientMessageId = randomUUID();
    const mentions = mentionsIn(line.text, people.ids);
    // References count backwards through the messages sent so far: 1 means the previous one. A
    // forward sends neither the text nor the attachments of its line.
    const { messageId } = line.forwards
      ? await speaker('POST', `/chats/${chatId}/messages/${said.at(-line.forwards)}/forward`, {
          targetChatId: chatId,
          clientMessageId,
        })
      : await speaker('POST', `/chats/${chatId}/messages`, {
          text: line.before ?? line.text,
          contentFormat: 'markdown',
          clientMessageId,
          attachmentIds,
          mentions,
          ...(line.answers ? { replyToMessageId: said.at(-line.answers) } : {}),
        });
    said.push(messageId);
    const message = `/chats/${chatId}/messages/${messageId}`;
    // A line with an earlier wording is posted with that wording and then edited to its final
    // text, so the chat holds a message that was really edited.
    if (line.before) await speaker('PATCH', message, { text: line.text, mentions });
    for (const [name, emoji] of Object.entries<string | undefined>(line.reactions ?? {})) {
      await people[name as Name]('POST', `${message}/reactions`, { emoji });
    }
    if (line.isPinned) await speaker('POST', `${message}/pin`);
  }
}

function mentionsIn(text: string, ids: Record<string, string>) {
  return [...text.matchAll(/@([a-z]+)/g)].flatMap(({ 0: sourceText, 1: username = '', index }) =>
    ids[username]
      ? [
          {
            type: 'user',
            userId: ids[username],
            username,
            start: index,
            length: sourceText.length,
            sourceText,
          },
        ]
      : [],
  );
}

export function pictureUpload({ name, view }: NonNullable<Line['picture']>): Upload {
  // Must match the default size in paintLandscape, since the view is painted without a shape.
  const fields = { displayMode: 'media', width: '960', height: '640' };
  return { name, type: 'image/png', bytes: () => paintLandscape(view), fields };
}

function uploadForm({ name, type, bytes, fields = {}, poster }: Upload): FormData {
  const form = new FormData();
  form.append('originalName', name);
  for (const [field, value] of Object.entries(fields)) form.append(field, value);
  form.append('file', new Blob([new Uint8Array(bytes())], { type }), name);
  if (poster) form.append('poster', new Blob([new Uint8Array(poster())]), 'poster.jpg');
  return form;
}

export function pictureForm(name: string, bytes: Buffer): FormData {
  const form = new FormData();
  form.append('file', new Blob([new Uint8Array(bytes)], { type: 'image/png' }), name);
  return form;
}
