/*
 * Adds two strangers, a conversation request and a group invitation to the demonstration.
 * Everything is done through requests in the name of the people, and moveTo sets the time before
 * each group of steps. The times only move forward, from five hours before the end to 24 minutes
 * before it.
 */
import { randomUUID } from 'node:crypto';
import { HOUR, MINUTE } from '../core/time';
import type { LocalService } from '../index';
import type { Person, PersonName } from './conversations';
import { paintAvatar, paintLandscape } from './pictures';
import { type People, pictureForm, signUp } from './players';

/** People whom Anna doesn't know yet. */
export const ACQUAINTANCES = {
  ilya: {
    username: 'ilya',
    firstName: 'Илья',
    lastName: 'Марков',
    // Painted only when the function is called.
    avatar: () => paintAvatar([176, 110, 60], [240, 206, 140]),
  },
  karina: {
    username: 'karina',
    firstName: 'Карина',
    lastName: 'Белова',
    avatar: () => paintAvatar([30, 110, 120], [150, 226, 200]),
  },
} satisfies Record<string, Person>;

/** A conversation request for Anna, a person who only accepts messages from contacts, and an invitation to a group. */
export async function meetAcquaintances(
  running: LocalService,
  people: People<PersonName>,
  end: number,
  moveTo: (time: number) => void,
): Promise<void> {
  moveTo(end - 5 * HOUR);
  const { ilya, karina } = await signUp(running, ACQUAINTANCES);
  for (const shy of [people.anna, karina]) {
    // The settings are read first and sent back whole, so that only messagePermission changes.
    const privacy = await shy('GET', '/users/me/privacy');
    await shy('PATCH', '/users/me/privacy', { ...privacy, messagePermission: 'contacts' });
  }
  await ilya('POST', '/conversation-requests', {
    recipientUserId: people.ids.anna,
    reason: 'Здравствуйте! Борис рассказал про ваши походы. Можно к вам в следующий раз?',
  });

  // Anna isn't among the participants, so the invitation that she gets later leads to a group that
  // is new to her.
  const { chatId } = await people.gleb('POST', '/chats/group', {
    title: 'Карелия в августе',
    participantIds: [people.ids.boris, people.ids.dasha],
    cryptoMode: 'legacy_plain',
  });
  const picture = paintLandscape({
    sky: [70, 120, 170],
    horizon: [250, 220, 180],
    hills: [30, 70, 66],
    sun: [0.7, 0.3],
    hasLake: true,
  });
  await people.gleb('POST', `/chats/${chatId}/avatar`, pictureForm('Карелия.png', picture));
  const { invite } = await people.gleb('POST', `/chats/${chatId}/invites`);
  moveTo(end - 25 * MINUTE);
  // The answer names the direct chat, which the message with the invitation needs a minute later.
  const direct = await people.dasha('POST', '/chats/direct/messages', {
    participantUserId: people.ids.anna,
    text: 'Мы собираем следующий поход, присоединяйся!',
    clientMessageId: randomUUID(),
  });
  moveTo(end - 24 * MINUTE);
  await people.dasha('POST', `/chats/${direct.chatId}/messages`, {
    text: invite.url,
    contentFormat: 'markdown',
    clientMessageId: randomUUID(),
  });
}
