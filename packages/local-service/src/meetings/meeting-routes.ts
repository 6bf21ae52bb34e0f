/*
 * Connects the HTTP routes of a meeting to the directory, the participants, the recordings and the
 * media rooms. Joining needs only the link and hands out two tokens, one for later requests and
 * one for the media connection. Guests' later routes go through participants, while the routes
 * that moderate go through organized, which needs the account of the organizer. The recording
 * notice is checked before a person joins.
 */
import type { FastifyRequest } from 'fastify';
import { Fields } from '../core/fields';
import { badRequest, conflict, notFound } from '../core/http-error';
import { callerOf, originOf, pathPart } from '../core/http-server';
import { isoTime } from '../core/time';
import type { Service } from '../service';
import type { MeetingDirectory } from './meeting-directory';
import type { Participants } from './participants';
import type { Recordings } from './recordings';

/**
 * Compared after trimming, in UTF-16 units.
 */
const LONGEST_NAME = 80;

/** Routes that need no account: the link is enough to join. The organizer is the account that created it. */
export const GUESTS = { config: { public: true } };

export function registerMeetingRoutes(
  { http, media }: Service,
  directory: MeetingDirectory,
  participants: Participants,
  recordings: Recordings,
): void {
  const linkOf = (request: FastifyRequest) => pathPart(request, 'link');
  // Fails with 404, 410 or 403 through requireOrganized, so the routes built on it need no checks
  // of their own for these cases.
  const organized = (request: FastifyRequest) =>
    directory.requireOrganized(linkOf(request), callerOf(request).userId);

  http.post('/meetings', async (request) => {
    const { link, expiresAt } = directory.create(callerOf(request).userId);
    return { url: `${originOf(request)}/m/${link}`, expiresAt: isoTime(expiresAt) };
  });
  http.get('/meetings/:link', GUESTS, async (request) => ({
    expiresAt: isoTime(directory.requireOpen(linkOf(request)).expiresAt),
  }));
  http.get('/meetings/:link/card', GUESTS, async (request) => {
    // Uses find instead of requireOpen, because the card also describes meetings that have ended.
    const meeting = directory.find(linkOf(request));
    if (!meeting) throw notFound('Встреча не найдена. Проверьте ссылку.');
    return directory.isOpen(meeting)
      ? {
          title: 'Приглашение на встречу',
          description: 'Войти можно по ссылке, аккаунт не нужен.',
          status: 'open',
        }
      : {
          title: 'Встреча завершена',
          description: 'Попросите организатора прислать новую ссылку.',
          status: 'ended',
        };
  });
  // An unknown link gives false rather than 404, since undefined equals no user id.
  http.get('/meetings/:link/host', async (request) => ({
    isHost: directory.find(linkOf(request))?.organizerId === callerOf(request).userId,
  }));

  http.post('/meetings/:link/join', GUESTS, async (request) => {
    const { link } = directory.requireOpen(linkOf(request));
    const body = new Fields(request.body);
    const name = body.text('name').trim();
    if (!name) throw badRequest('Представьтесь, чтобы остальные узнали вас.');
    if (name.length > LONGEST_NAME) throw badRequest(`Имя не длиннее ${LONGEST_NAME} символов.`);
    const notice = recordings.notice(link);
    // The consent has to name the current notice. One given for an earlier recording has another
    // id and leads to 409.
    if (notice && notice.id !== body.optionalText('recordingConsent')) {
      throw conflict('Подтвердите согласие на запись перед входом.');
    }
    // Comes after the checks, so a refused person doesn't become a participant. The consent below
    // needs the new id.
    const { id, leaveToken } = participants.join(link, name);
    if (notice) recordings.consent(notice.id, id);
    // The media identity is the participant's id. The routes for muting and removing rely on this
    // to address the same person in both places.
    const participantToken = media.token({
      room: link,
      identity: id,
      name,
      sources: ['microphone', 'camera', 'screen_share', 'screen_share_audio'],
    });
    return { leaveToken, serverUrl: originOf(request), participantToken };
  });
  http.post('/meetings/:link/leave', GUESTS, async (request) => {
    // There is no call to require here: a client may repeat its leave request, or send it after
    // the meeting has ended, and still get a normal answer.
    participants.leave(request);
    return {};
  });
  http.get('/meetings/:link/participants', GUESTS, async (request) => {
    const { link } = participants.require(request);
    return {
      participants: participants
        .present(link)
        .map(({ id, handRaised }) => ({ identity: id, handRaised: handRaised === 1 })),
    };
  });
  http.post('/meetings/:link/hand', GUESTS, async (request) => {
    const { id } = participants.require(request);
    const raised = new Fields(request.body).boolean('raised');
    // The id comes from the caller's token, so people can only raise their own hand.
    participants.setHand(id, raised);
    return { raised };
  });

  http.post('/meetings/:link/end', async (request) => {
    // A second request gets 410 from organized and doesn't reach end.
    directory.end(organized(request).link);
    return {};
  });
  // Checks the organizer before looking for the participant, so other accounts get 403 whether or
  // not the identity exists. Somebody who has left counts as not found.
  const target = (request: FastifyRequest) => {
    const participant = participants.find(organized(request).link, pathPart(request, 'identity'));
    if (!participant || participant.leftAt !== null) throw notFound('Этого участника уже нет во встрече.');
    return participant;
  };
  http.post('/meetings/:link/participants/:identity/mute', async (request) => {
    const { link, id } = target(request);
    // This only asks the client to mute: participants may unmute themselves.
    media.mute(link, id, 'microphone', true);
    media.mute(link, id, 'microphone', false);
    return {};
  });
  http.post('/meetings/:link/participants/:identity/remove', async (request) => {
    // Removal has to last: the person's requests then get 401, and their media token isn't
    // accepted again, even after a restart.
    participants.dismiss(target(request));
    return {};
  });
}
