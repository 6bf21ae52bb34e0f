/*
 * Connects the socket events of calls, and one HTTP route, to a Switchboard that holds the running
 * calls. The handlers check ids and pick out payload fields; the Switchboard then decides whether
 * the sender may act on that call. A start goes through answered.once, so that a repeated request
 * gets its earlier answer and does not ring again.
 */
import { isUuid } from '../core/fields';
import type { Connection } from '../core/realtime';
import type { Family } from '../service';
import { callSchema } from './call-store';
import { type StartResult, Switchboard } from './switchboard';

/**
 * Compared with the length of the JSON text, so it counts UTF-16 code units and not bytes: 262144
 * still pass, 262145 are dropped without an answer.
 */
const LONGEST_SIGNAL = 256 * 1024;

/** Direct calls: the service connects the two sides and keeps the record; sound never passes through it. */
export const calls: Family = {
  name: 'calls',
  schema: callSchema,
  start(service) {
    const { http, realtime, answered, settings } = service;
    const switchboard = new Switchboard(service);
    // Must run before a call can start: it closes every row without an end time, and a running
    // call has such a row too.
    switchboard.closeAbandoned();

    http.get('/calls/ice-servers', async () => ({ iceServers: settings.iceServers }));

    realtime.onConnected((connection) => switchboard.connected(connection));
    realtime.onDisconnected((connection) => switchboard.disconnected(connection));

    realtime.on('call:start', (connection, { requestId, chatId, targetUserId, trace }) => {
      if (!isUuid(requestId) || !isUuid(chatId) || !isUuid(targetUserId)) {
        return connection.emit('call:failed', { requestId, reason: 'invalid_request' });
      }
      // Stays false when once() answers without running the callback, which marks the request as a
      // repeat.
      let isNew = false;
      const answer = answered.once<StartResult>(`call:start:${connection.userId}`, requestId, () => {
        isNew = true;
        return switchboard.start(connection, { requestId, chatId, targetUserId, trace });
      });
      if ('reason' in answer) return connection.emit('call:failed', { requestId, reason: answer.reason });
      // The caller must know the call's id before any other event about it.
      connection.emit('call:started', { requestId, callId: answer.callId });
      // A repeat may come after the call is over; then the caller gets the end event instead of a
      // second ring.
      if (isNew) switchboard.ring(answer.callId);
      else switchboard.repeatEnd(connection, answer.callId);
    });

    const onCall = (
      event: string,
      work: (connection: Connection, callId: string, payload: Payload) => void,
    ) =>
      realtime.on(event, (connection, payload) => {
        if (isUuid(payload['callId'])) work(connection, payload['callId'], payload);
      });
    onCall('call:accept', (connection, callId) => switchboard.accept(connection, callId));
    // A reject with a trace counts as the user's choice and ends the call; without one it speaks
    // for this device alone.
    onCall('call:reject', (connection, callId, { trace }) =>
      switchboard.reject(connection, callId, trace != null),
    );
    onCall('call:signal', (connection, callId, { description, candidate }) => {
      // Other fields of the payload are not passed to the other side.
      const signal = { ...(description ? { description } : {}), ...(candidate ? { candidate } : {}) };
      if (JSON.stringify(signal).length <= LONGEST_SIGNAL) switchboard.signal(connection, callId, signal);
    });
    onCall('call:media-connected', (connection, callId) => switchboard.confirmMedia(connection, callId));
    onCall('call:end', (connection, callId, { reason }) => switchboard.end(connection, callId, reason));
    realtime.on('call:resume', (connection, { callId, requestId }) => {
      // A malformed id is answered as well, so the client is not left waiting for its requestId.
      const answer = isUuid(callId)
        ? switchboard.resume(connection, callId)
        : { active: false, chatId: null };
      connection.emit('call:resume:result', { requestId, ...answer });
    });

    return () => switchboard.close();
  },
};

type Payload = Record<string, unknown>;
