/*
 * Binds socket events and HTTP routes to the operations on voice channels, turning untyped
 * payloads into checked arguments on the way. Connecting, disconnecting and moderating over the
 * socket run inside a shared helper that reports the outcome as an event, while the HTTP handlers
 * let errors pass up to the server. Both transports meet in one moderation function, so the same
 * checks apply whichever way a moderator acts. No state is kept here between requests.
 */
import { Fields } from '../core/fields';
import { HttpError } from '../core/http-error';
import { callerOf, originOf, pathPart } from '../core/http-server';
import type { Connection } from '../core/realtime';
import type { Service } from '../service';
import type { VoiceChannels } from './voice-channels';

const SESSION_ID = { max: 128 };
const MODERATION = ['mute', 'move', 'disconnect'] as const;

/** Voice channels over the socket; moderation also over HTTP. */
export function registerVoiceRoutes({ http, realtime }: Service, channels: VoiceChannels): void {
  // Reads from the body just what the action needs, so a disconnect requires no field beyond the
  // target.
  const moderate = (
    type: (typeof MODERATION)[number],
    moderatorId: string,
    targetId: string,
    body: Fields,
  ) => {
    if (type === 'mute') channels.mute(moderatorId, targetId, body.boolean('muted'));
    else if (type === 'move') channels.move(moderatorId, targetId, body.uuid('channelId'));
    else channels.disconnect(moderatorId, targetId);
  };

  realtime.on('voice:snapshot', (connection, _payload, acknowledge) =>
    acknowledge(channels.snapshot(connection)),
  );
  realtime.on('voice:connect', (connection, payload) =>
    answer(connection, 'voice:connect:result', {}, () => {
      const body = new Fields(payload);
      const entry = {
        channelId: body.uuid('channelId'),
        // Clients that send no voice session id have one session per login.
        voiceSessionId: body.optionalText('voiceSessionId', SESSION_ID) ?? connection.sessionId,
        replaced: body.has('replaceVoiceSessionIds') ? body.textList('replaceVoiceSessionIds') : [],
      };
      return { connection: channels.enter(connection, entry) };
    }),
  );
  realtime.on('voice:disconnect', (connection, payload) =>
    answer(connection, 'voice:disconnect:result', {}, () => {
      // The result is ok even when the request is ignored, as for an earlier voice session.
      // Without an id, the login's present stay ends.
      channels.leave(connection, new Fields(payload).optionalText('voiceSessionId'));
      return {};
    }),
  );
  realtime.on('voice:state:update', (connection, { muted, deafened }) => {
    if (typeof muted === 'boolean' && typeof deafened === 'boolean') {
      channels.setState(connection, { muted, deafened });
    }
  });
  for (const type of MODERATION) {
    // The request id goes back with success and refusal alike, so a client can match results of
    // the same type.
    realtime.on(`voice:moderation:${type}`, (connection, payload) =>
      answer(connection, 'voice:moderation:result', { requestId: payload['requestId'], type }, () => {
        const body = new Fields(payload);
        moderate(type, connection.userId, body.uuid('targetUserId'), body);
        return {};
      }),
    );
  }
  realtime.on('voice:moderation:move:result', (connection, { requestId, ok, error }) => {
    // The text comes from the member's client and is passed on to the moderator, hence the limit
    // of 500 characters.
    const reason = typeof error === 'string' ? error.slice(0, 500) : 'The member could not be moved';
    channels.finishMove(connection, requestId, ok === true ? null : reason);
  });
  realtime.onDisconnected((connection) => channels.miss(connection));

  const path = '/community-voice/channels';
  http.post(`${path}/:channelId/voice/access`, async (request) => {
    // If the id is omitted, access() takes the login's session id, as voice:connect does, so the
    // media identity fits the seat.
    const voiceSessionId = new Fields(request.body).optionalText('voiceSessionId', SESSION_ID);
    const access = channels.access(callerOf(request), pathPart(request, 'channelId'), voiceSessionId);
    return { serverUrl: originOf(request), ...access };
  });
  for (const [method, action, type] of [
    ['POST', '/server-mute', 'mute'],
    ['POST', '/move', 'move'],
    ['DELETE', '', 'disconnect'],
  ] as const) {
    http.route({
      method,
      url: `${path}/participants/:userId${action}`,
      handler: async (request) => {
        moderate(type, callerOf(request).userId, pathPart(request, 'userId'), new Fields(request.body));
        return {};
      },
    });
  }
  http.get(`${path}/participants/:userId/move-destinations`, async (request) => ({
    channels: channels.destinations(callerOf(request).userId, pathPart(request, 'userId')),
  }));
}

/** Clients wait for a result, even if their request was malformed. */
function answer(connection: Connection, event: string, subject: object, work: () => object): void {
  try {
    // The work has to be synchronous: a promise would spread to nothing, and ok would be sent
    // before its outcome is known.
    const result = work();
    connection.emit(event, { ...subject, ok: true, ...result });
  } catch (error) {
    const isRefusal = error instanceof HttpError;
    connection.emit(event, { ...subject, ok: false, error: isRefusal ? error.message : 'Internal error' });
    if (!isRefusal) throw error;
  }
}
