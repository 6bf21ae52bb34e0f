/*
 * Builds two demonstration groups: one with a scripted conversation and one with thousands of
 * generated entries. The conversation goes through the people's own HTTP requests, while the long
 * history and two calls are written straight into the database. The clock is first moved back 26
 * days so that the groups are older than what is put into them, and playing the conversation moves
 * it forward again. A separate function extends the meeting linked in the conversation.
 */
import { randomUUID } from 'node:crypto';
import { HOUR, MINUTE } from '../core/time';
import type { LocalService } from '../index';
import type { Service } from '../service';
import { type Line, PEOPLE, type PersonName } from './conversations';
import type { Upload } from './media';
import { type Landscape, paintLandscape } from './pictures';
import { type People, pictureForm, pictureUpload, play } from './players';
import { hum, tune, waveformOf } from './sounds';

const NIGHT: Landscape = {
  sky: [23, 22, 63],
  horizon: [236, 72, 189],
  hills: [74, 59, 209],
  sun: [0.6, 0.3],
};
const MORNING: Landscape = {
  sky: [255, 170, 120],
  horizon: [255, 226, 180],
  hills: [150, 60, 110],
  sun: [0.3, 0.36],
  hasLake: true,
};
const SPRING: Landscape = {
  sky: [15, 80, 100],
  horizon: [130, 230, 170],
  hills: [16, 66, 74],
  sun: [0.75, 0.2],
};

function voiceNote(seconds: number): Upload {
  // Form fields are strings, so the duration and the bars are converted. The bars use the same
  // seconds as the hum, which keeps the drawing in step with the sound.
  const fields = { kind: 'voice', duration: `${seconds}`, waveform: JSON.stringify(waveformOf(seconds)) };
  return { name: 'voice.wav', type: 'audio/wav', bytes: () => hum(seconds), fields };
}

const SONG: Upload = {
  name: 'Тема маршрута.wav',
  type: 'audio/wav',
  bytes: () => tune(24),
  fields: { displayMode: 'media', duration: '24' },
};

const PLAN: Upload = {
  name: 'Что нового в 1.4.txt',
  type: 'text/plain',
  // The repetition makes the file long enough to need scrolling; Buffer.from encodes it as UTF-8.
  bytes: () => Buffer.from('Маршруты без связи\nСвои метки на карте\n'.repeat(400)),
};

/** Followed by the link of the meeting. */
const INVITATION = 'Обсудим голосом? Встреча открыта: ';

/**
 * The numbers in answers and forwards count back over earlier lines. The tenth line forwards the
 * message 9 back, which is the first one, so adding or removing a line in between changes what it
 * points to.
 */
const TEAM = {
  title: 'Приложение для походов',
  avatar: () => paintLandscape(NIGHT),
  members: ['anna', 'boris', 'vera', 'gleb', 'dasha'] satisfies PersonName[],
  lines: [
    { from: 'boris', text: 'Собрал всё, что просили к версии 1.4. @anna, проверь установку с нуля.' },
    { from: 'anna', text: 'Беру. Начну с чистой машины.' },
    {
      from: 'vera',
      text: 'Обложки для страницы выпуска',
      files: [
        pictureUpload({ name: 'Ночь.png', view: NIGHT }),
        pictureUpload({ name: 'Утро.png', view: MORNING }),
        pictureUpload({ name: 'Весна.png', view: SPRING }),
        pictureUpload({ name: 'Ночь, второй вариант.png', view: { ...NIGHT, sun: [0.2, 0.2] } }),
      ],
      reactions: { anna: '🔥', boris: '🔥', gleb: '🔥', dasha: '👍' },
    },
    { from: 'anna', text: 'Ночная лучше всех. Ставим её первой', answers: 1 },
    {
      from: 'gleb',
      before: 'Нашёл, почему маршрут сохранялся дважды.',
      text: 'Нашёл, почему маршрут сохранялся дважды: ключ рождался заново. Теперь он хранится вместе с записью:\n```typescript\nconst route = await journal.take(routeId)\nawait save(route.key, route)\n```',
      isPinned: true,
    },
    {
      from: 'gleb',
      text: 'Описание здесь: https://developer.mozilla.org/ru/docs/Web/API/IndexedDB_API',
    },
    { from: 'boris', text: '', files: [PLAN] },
    { from: 'vera', text: '', files: [voiceNote(9)], after: 20 },
    { from: 'dasha', text: 'А это играет в конце маршрута', files: [SONG] },
    { from: 'anna', text: '', forwards: 9 },
    { from: 'anna', text: 'Установка с нуля прошла, история на месте.', reactions: { boris: '🎉' } },
    {
      from: 'boris',
      text: '## Осталось\n1. Проверить **обновление** со старой версии\n2. ~~Нарисовать обложку~~\n3. Назначить *день*\n\n> Не в пятницу!',
    },
    { from: 'boris', text: INVITATION },
    { from: 'dasha', text: '👍🎉' },
  ] satisfies Line[] as Line[],
};

/** Too long for a view to draw all of it. */
const JOURNAL = { title: 'Дневник погоды', length: 12_000 };

const SKIES = [
  'ясно',
  'облачно',
  'моросит',
  'туман над озером',
  'первый снег',
  'гроза прошла стороной',
  'ветер с залива',
];
const NOTES = [
  'Вечером обещают то же самое.',
  'Палатку лучше ставить под соснами.',
  'Дорога подсохла, проехать можно на любой машине.',
  'С холма видно другой берег, а это к хорошей погоде.',
];

/**
 * Derives the text from the entry number alone, so each run writes the same journal. Entry 1 gives
 * 7 % 31 - 6 = 1 degree, the sky at index 5 and one note, at index 1.
 */
function journalText(entry: number): string {
  const weather = `${((entry * 7) % 31) - 6}°, ${SKIES[(entry * 5) % SKIES.length]}`;
  // Zero to four notes, taken in turn from a list of four, so no note repeats within an entry.
  const notes = Array.from({ length: (entry * 11) % 5 }, (_, note) => NOTES[(entry + note) % NOTES.length]);
  // Notes already end with a full stop, so joining them doubles it; the replacement removes the
  // extra one.
  return [weather, ...notes].join('. ').replaceAll('..', '.');
}

/** Written directly: so many messages would take minutes over HTTP. */
function writeJournal(service: Service, chatId: string, writers: readonly string[], end: number): void {
  const { database, timeline } = service;
  database.write(() => {
    for (let entry = 0; entry < JOURNAL.length; entry++) {
      const id = randomUUID();
      // Writers take turns of two entries: 0 and 1 come from the first, 2 and 3 from the second.
      const senderId = writers[Math.floor(entry / 2) % writers.length] ?? '';
      // Entries stand three minutes apart and the last lies three minutes before the end. All
      // 12,000 of them span 25 days, which must fit between the creation of the group and the end.
      const at = end - (JOURNAL.length - entry) * 3 * MINUTE;
      // The timeline entry and the message row share one id and one time, and both have to be
      // written here because no request does it.
      timeline.append(chatId, { id, kind: 'message', authorId: senderId, counts: false, at });
      database.run(
        `INSERT INTO messages (id, chatId, senderId, text, contentFormat, linkPreviewDisabled, mentions, createdAt,
           deliveredAt)
         VALUES (?1, ?2, ?3, ?4, 'plain', 0, '[]', ?5, ?5)`,
        id,
        chatId,
        senderId,
        journalText(entry),
        at,
      );
    }
    // Inserting rows directly leaves the time on the chat as it was. Taking the maximum avoids
    // moving it backwards.
    database.run('UPDATE chats SET lastTime = max(lastTime, ?) WHERE id = ?', end, chatId);
  });
}

/** One call that was answered and one that was not. */
function addCalls({ database, timeline, chats }: Service, caller: string, callee: string, end: number): void {
  // Looks up the direct chat of the two people and does not create one, so it has to exist before
  // the calls are added.
  const chatId = chats.findDirect(caller, callee)?.id ?? '';
  // Each row holds the start, the outcome and the milliseconds talked, or null when nobody
  // answered. The answered call connects after 5 seconds and ends 12 minutes 13 seconds after its
  // start; the missed one stays without a connection time and ends after 30 seconds.
  for (const [startedAt, status, talked] of [
    [end - 9 * HOUR, 'completed', 12 * MINUTE + 8_000],
    [end - 3 * HOUR, 'missed', null],
  ] as const) {
    const id = randomUUID();
    timeline.append(chatId, { id, kind: 'call', authorId: caller, counts: false, at: startedAt });
    database.run(
      `INSERT INTO calls (id, chatId, callerId, calleeId, status, startedAt, connectedAt, endedAt)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      id,
      chatId,
      caller,
      callee,
      status,
      startedAt,
      talked && startedAt + 5_000,
      startedAt + 5_000 + (talked ?? 25_000),
    );
  }
}

/** A group that shows every kind of message, and one with a very long history. */
export async function openTeam(
  { service }: LocalService,
  people: People,
  end: number,
  moveTo: (time: number) => void,
  origin: string,
): Promise<void> {
  // The journal begins 25 days and 5 hours before the end, so the groups have to be created
  // earlier than that. A longer journal needs an earlier time here.
  moveTo(end - 26 * 24 * HOUR);
  const create = async (title: string) => {
    // Anna sends the request and so creates the group; the list names just the other members.
    const participantIds = TEAM.members.filter((name) => name !== 'anna').map((name) => people.ids[name]);
    const group = { title, participantIds, cryptoMode: 'legacy_plain' };
    return (await people.anna('POST', '/chats/group', group)).chatId as string;
  };
  addCalls(service, people.ids.boris, people.ids.anna, end);
  const journal = await create(JOURNAL.title);
  writeJournal(service, journal, Object.values(people.ids), end - 5 * HOUR);
  const team = await create(TEAM.title);
  await people.anna('POST', `/chats/${team}/avatar`, pictureForm('1.4.png', TEAM.avatar()));
  // Keeps the path of the meeting link, which is then joined to the origin that the caller passed.
  const { pathname } = new URL((await people.boris('POST', '/meetings')).url);
  // The line is recognised by its exact text, so it must use the constant unchanged. Copying it
  // leaves the shared script as it was for another run.
  const lines = TEAM.lines.map((line) =>
    line.text === INVITATION ? { ...line, text: INVITATION + origin + pathname } : line,
  );
  await play(people, team, lines, end - 10 * MINUTE, moveTo);
}

/** Meetings are only open for a few hours, so this one is reopened at every start. */
export function reopenMeeting({ service }: LocalService): void {
  // Finds the earliest meeting that Boris organised, gives it another 12 hours from now and clears
  // its end, so the link in the old message keeps working. Without such a meeting the update
  // changes nothing.
  const { database, clock } = service;
  database.run(
    `UPDATE meetings SET expiresAt = ?, endedAt = NULL WHERE link =
       (SELECT link FROM meetings JOIN users ON users.id = organizerId WHERE usernameKey = ?
        ORDER BY meetings.createdAt LIMIT 1)`,
    clock() + 12 * HOUR,
    PEOPLE.boris.username,
  );
}
