/*
 * Runs each call from start to end as a RunningCall in memory, with a database row as the lasting
 * record. A call rings without a callee leg, gets one when a device accepts, and counts as
 * connected once a side confirms media. Hang-ups, refusals, expired timers and lost connections
 * lead to #finish, which removes the call, stops its timers, has #record close the row and sends
 * call:ended. Sides are matched by user and session, so a new socket of the same session takes
 * over its leg and the events held for it.
 */
import { randomUUID } from 'node:crypto';
import { type CallResult, isMissedIncomingCall } from '@nadri/shared/calls/call-record';
import { avatarUrlOf } from '../accounts/people';
import type { Connection } from '../core/realtime';
import { SECOND } from '../core/time';
import type { Service } from '../service';
import { type CallRow, findCall, presentCall } from './call-store';

const RINGING_TIME = 45 * SECOND;
/** Clients try to recover for 20 seconds. */
const ABSENCE_TIME = 25 * SECOND;
/**
 * Runs from the moment of accepting until the first side confirms media; after that the call has
 * no time limit.
 */
const MEDIA_TIME = 60 * SECOND;

/** One side of a call: the device session that takes part, whichever socket it has at the moment. */
interface Leg {
  userId: string;
  sessionId: string;
  /** Events for a side whose connection is down just now. */
  held: { event: string; payload: object }[];
  /**
   * Runs while the session has no connection; a reconnect or the end of the call clears it.
   */
  absence?: NodeJS.Timeout;
}

interface RunningCall {
  id: string;
  /** By which the caller knows the call until they have its id. */
  requestId: string;
  chatId: string;
  caller: Leg;
  calleeId: string;
  /** Null while it rings. */
  callee: Leg | null;
  /** Forwarded, so that both sides report under one trace. */
  trace: unknown;
  /** Sessions of the callee that are busy and stopped ringing. */
  refusedBy: Set<string>;
  /**
   * Decides how an unanswered call is recorded: 'unanswered' if a device of the callee was
   * connected at some time while it rang, otherwise 'missed'.
   */
  wasCalleeReached: boolean;
  /**
   * One timer for two phases: first the limit for ringing, then the limit for media.
   */
  deadline?: NodeJS.Timeout;
}

interface StartRequest {
  requestId: string;
  chatId: string;
  targetUserId: string;
  trace: unknown;
}

export type StartResult = { callId: string } | { reason: string };

/** All running calls. */
export class Switchboard {
  /**
   * Keyed by call id. A call is in here from start() until #finish(); before and after that, only
   * its row tells about it.
   */
  readonly #calls = new Map<string, RunningCall>();

  constructor(private readonly service: Service) {}

  start(caller: Connection, { requestId, chatId, targetUserId: calleeId, trace }: StartRequest): StartResult {
    const { chats, people, realtime } = this.service;
    if (calleeId === caller.userId) return { reason: 'self_call' };
    const callee = people.find(calleeId);
    const chat = chats.find(chatId);
    // The chat must be the very direct chat of these two users; a group, an unknown chat or a
    // direct chat with somebody else is refused with the same reason.
    if (chat?.type !== 'direct' || !callee || chats.findDirect(caller.userId, calleeId)?.id !== chatId) {
      return { reason: 'forbidden' };
    }
    if (
      !people.allows(callee, 'callPermission', caller.userId) ||
      people.isBlockedBetween(caller.userId, calleeId)
    ) {
      return { reason: 'privacy' };
    }

    // A device has one call at most: starting another gives up the earlier one, perhaps before its id was known.
    for (const call of [...this.#calls.values()]) {
      // Matched by session, so a call on another device of the same user goes on and leads to
      // 'busy' below.
      if (this.#legOf(call, caller)) this.#finish(call, 'ended', this.#hungUp(call));
    }
    const id = randomUUID();
    // The row is written before the busy check, so that an attempt that finds a side busy also
    // appears in the history. The refusals above leave no row.
    this.service.database.run(
      'INSERT INTO calls (id, chatId, callerId, calleeId, startedAt) VALUES (?, ?, ?, ?, ?)',
      id,
      chatId,
      caller.userId,
      calleeId,
      this.service.timeline.nextTime(chatId),
    );
    // A call that is still ringing counts too, on either side. The new call is not yet in the map
    // and so cannot block itself.
    if (this.#isInCall(caller.userId) || this.#isInCall(calleeId)) {
      this.#record(id, 'busy', 'busy');
      return { reason: 'busy' };
    }

    const call: RunningCall = {
      id,
      requestId,
      chatId,
      caller: { userId: caller.userId, sessionId: caller.sessionId, held: [] },
      calleeId,
      callee: null,
      trace,
      refusedBy: new Set(),
      wasCalleeReached: realtime.isUserConnected(calleeId),
    };
    this.#calls.set(id, call);
    // Comes after the checks, so an attempt that was refused or busy does not take the user out of
    // a voice channel.
    this.#endVoiceElsewhere(caller);
    // The flag is read when the timer fires, not now: if the callee's first device connects after
    // 30 of the 45 seconds, the result is 'unanswered' and not 'missed'.
    this.#setDeadline(call, RINGING_TIME, () =>
      this.#finish(call, 'no_answer', call.wasCalleeReached ? 'unanswered' : 'missed'),
    );
    return { callId: id };
  }

  /** Rings on all devices of the callee. */
  ring(callId: string): void {
    const call = this.#calls.get(callId);
    if (!call) return;
    const incoming = this.#incoming(call);
    this.service.realtime.toUser(call.calleeId, 'call:incoming', incoming);
    this.service.pushes.incomingCall(call, incoming.peerDisplayName);
  }

  accept(connection: Connection, callId: string): void {
    const call = this.#running(connection, callId);
    // Also returns for a call that no longer runs, because calleeId is then undefined; #running
    // has already repeated the end event.
    if (connection.userId !== call?.calleeId) return;
    // The first device to accept gets the call. A second accept from it changes nothing, while a
    // later device is told that the call was answered elsewhere.
    if (call.callee) {
      if (call.callee.sessionId !== connection.sessionId) this.#dismiss(call, connection.sessionId);
      return;
    }
    call.callee = { userId: connection.userId, sessionId: connection.sessionId, held: [] };
    // Replaces the ringing deadline, which would otherwise end the answered call as 'no_answer'.
    this.#setDeadline(call, MEDIA_TIME, () => this.#finish(call, 'timeout', 'connection_failed'));
    this.#endVoiceElsewhere(connection);
    for (const leg of [call.caller, call.callee]) this.#send(leg, 'call:accepted', { callId });
    for (const sessionId of this.#sessionsOf(call.calleeId)) {
      if (sessionId !== connection.sessionId) this.#dismiss(call, sessionId);
    }
  }

  reject(connection: Connection, callId: string, isUsersChoice: boolean): void {
    const call = this.#running(connection, callId);
    if (!call || connection.userId !== call.calleeId || call.callee) return;
    if (isUsersChoice) {
      this.#finish(call, 'rejected', 'declined');
      return;
    }
    // This device is in another call; the others may still answer.
    call.refusedBy.add(connection.sessionId);
    // With devices A and B connected, a refusal by A leaves B ringing, and one by B then ends the
    // call as busy. Devices without a connection don't count.
    const isStillRinging = this.#sessionsOf(call.calleeId).some((id) => !call.refusedBy.has(id));
    if (!isStillRinging) this.#finish(call, 'busy', 'busy');
  }

  signal(connection: Connection, callId: string, payload: object): void {
    const call = this.#running(connection, callId);
    // Signals are dropped until a device has accepted, as there is no other side to send them to,
    // and also when they come from a device that is not part of the call.
    if (!call?.callee || !this.#legOf(call, connection)) return;
    const other = this.#legOf(call, connection) === call.caller ? call.callee : call.caller;
    this.#send(other, 'call:signal', { callId, ...payload });
  }

  confirmMedia(connection: Connection, callId: string): void {
    const { database, clock } = this.service;
    const call = this.#running(connection, callId);
    if (!call?.callee || !this.#legOf(call, connection)) return;
    // Both sides may confirm, and the first time stays: after confirmations at 1000 and 1400,
    // connectedAt is still 1000.
    database.run('UPDATE calls SET connectedAt = coalesce(connectedAt, ?) WHERE id = ?', clock(), callId);
    clearTimeout(call.deadline);
    // Read back from the row, so that both sides get the stored time and not that of a later
    // confirmation.
    const { connectedAt } = presentCall(findCall(database, callId) as CallRow);
    for (const leg of [call.caller, call.callee]) {
      this.#send(leg, 'call:media-confirmed', { callId, connectedAt });
    }
  }

  end(connection: Connection, callId: string, reason: unknown): void {
    const call = this.#running(connection, callId);
    if (!call) return;
    // While the call rings, the callee has no leg yet, so #legOf cannot find this device; ending
    // from it means declining for all devices.
    const isRingingCallee = !call.callee && connection.userId === call.calleeId;
    if (!this.#legOf(call, connection) && !isRingingCallee) {
      // It may have missed that another device has answered.
      if (connection.userId === call.calleeId) this.#dismiss(call, connection.sessionId);
      return;
    }
    // Of the reasons a client sends, these two alone are recorded as they are; any other value is
    // treated as an ordinary hang-up.
    if (reason === 'connection_error' || reason === 'reconnect_exhausted') {
      this.#finish(call, reason, this.#broken(call));
    } else if (isRingingCallee) {
      this.#finish(call, 'rejected', 'declined');
    } else {
      // Hanging up while it rings gives 'cancelled' for both reason and result; after an answer
      // but without media it gives 'ended' and 'cancelled', and after media 'ended' and
      // 'completed'.
      this.#finish(call, call.callee ? 'ended' : 'cancelled', this.#hungUp(call));
    }
  }

  /** Whether the call still runs, for somebody who opens its notification. */
  resume(connection: Connection, callId: string): { active: boolean; chatId: string | null } {
    const call = this.#calls.get(callId);
    // An outsider gets the same answer as for an unknown call and learns nothing about it.
    if (!call || ![call.caller.userId, call.calleeId].includes(connection.userId)) {
      return { active: false, chatId: null };
    }
    // Once the call is answered, it is active just for the two devices that take part. The users'
    // other devices still get the chatId.
    const isElsewhere = call.callee && !this.#legOf(call, connection);
    if (isElsewhere) return { active: false, chatId: call.chatId };
    if (!call.callee && connection.userId === call.calleeId) {
      connection.emit('call:incoming', this.#incoming(call));
    }
    return { active: true, chatId: call.chatId };
  }

  /** For a side that missed how its call ended; null while the call runs. */
  repeatEnd(connection: Connection, callId: string): void {
    // Reads the row, because a finished call has left the map.
    const call = findCall(this.service.database, callId);
    if (!call?.endedAt || ![call.callerId, call.calleeId].includes(connection.userId)) return;
    connection.emit('call:ended', endOf(call));
  }

  connected(connection: Connection): void {
    for (const call of this.#calls.values()) {
      const leg = this.#legOf(call, connection);
      if (leg) {
        // Without this, the timer of the earlier loss would end the call although the side is
        // back.
        clearTimeout(leg.absence);
        // What it was told while its network was lost, but not yet known to be, has not arrived.
        const { id: callId, requestId } = call;
        if (leg === call.caller) connection.emit('call:started', { requestId, callId });
        if (call.callee) connection.emit('call:accepted', { callId });
        // Held events come last, so that signals follow the id and the answer they belong to.
        // splice(0) empties the list, so a later reconnect does not send them again.
        for (const { event, payload } of leg.held.splice(0)) connection.emit(event, payload);
      } else if (!call.callee && connection.userId === call.calleeId) {
        // A device that connects during the ringing rings as well, and the callee now counts as
        // reached.
        call.wasCalleeReached = true;
        connection.emit('call:incoming', this.#incoming(call));
      }
    }
  }

  disconnected(connection: Connection): void {
    const { realtime, sessions } = this.service;
    // Another socket of the same session keeps the side present.
    if (realtime.isSessionConnected(connection.sessionId)) return;
    for (const call of [...this.#calls.values()]) {
      const leg = this.#legOf(call, connection);
      if (!leg) continue;
      if (!sessions.isOpen(connection.sessionId)) {
        // Signed out, perhaps from another device: this side will not come back.
        this.#finish(call, call.callee ? 'ended' : 'cancelled', this.#hungUp(call));
        continue;
      }
      clearTimeout(leg.absence);
      // The result is worked out when the timer fires: 25 seconds after the loss, a call with
      // confirmed media ends as 'interrupted', one without as 'connection_failed'.
      leg.absence = setTimeout(() => this.#finish(call, 'disconnected', this.#broken(call)), ABSENCE_TIME);
    }
  }

  /** Calls that ran when the service went down. */
  closeAbandoned(): void {
    const abandoned = this.service.database.all<{ id: string }>('SELECT id FROM calls WHERE endedAt IS NULL');
    for (const { id } of abandoned) this.#record(id, 'failed', 'failed');
  }

  /**
   * Stops the timers but ends no call: the rows stay without an end time, and closeAbandoned()
   * records them as failed at the next start.
   */
  close(): void {
    for (const call of this.#calls.values()) this.#clearTimers(call);
  }

  /** Nobody talks in two places. On its own device a client leaves the voice channel before the call. */
  #endVoiceElsewhere({ userId, sessionId }: Connection): void {
    const { voice } = this.service;
    const session = voice.of(userId)?.session;
    if (session && session.sessionId !== sessionId) voice.dismiss(userId, 'transferred');
  }

  #isInCall(userId: string): boolean {
    return [...this.#calls.values()].some((call) => [call.caller.userId, call.calleeId].includes(userId));
  }

  /**
   * Both ids must match, so the user's other devices get null, and so does every device of the
   * callee while the call rings.
   */
  #legOf(call: RunningCall, { userId, sessionId }: Connection): Leg | null {
    const isLeg = (leg: Leg | null) => leg?.userId === userId && leg.sessionId === sessionId;
    return isLeg(call.caller) ? call.caller : isLeg(call.callee) ? call.callee : null;
  }

  /**
   * A session with several sockets is listed once, and sessions without a connection are missing.
   */
  #sessionsOf(userId: string): string[] {
    const connections = [...this.service.realtime.connections()].filter((one) => one.userId === userId);
    return [...new Set(connections.map(({ sessionId }) => sessionId))];
  }

  /**
   * Events for an absent side wait in order until connected() delivers them. The end event does
   * not pass through here; a side that missed it gets it from repeatEnd().
   */
  #send(leg: Leg, event: string, payload: object): void {
    const { realtime } = this.service;
    if (realtime.isSessionConnected(leg.sessionId)) realtime.toSession(leg.sessionId, event, payload);
    else leg.held.push({ event, payload });
  }

  #incoming({ id, chatId, caller, calleeId, trace }: RunningCall) {
    const { people } = this.service;
    const user = people.require(caller.userId);
    return {
      callId: id,
      chatId,
      peerUserId: user.id,
      peerDisplayName: people.nameFor(calleeId, user),
      peerAvatarUrl: avatarUrlOf(user),
      trace,
    };
  }

  /**
   * Uses the same event as a real end, but the call goes on: `dismissed` marks that just this
   * device stops ringing.
   */
  #dismiss(call: RunningCall, sessionId: string): void {
    const payload = { callId: call.id, dismissed: true, reason: 'answered_elsewhere' };
    this.service.realtime.toSession(sessionId, 'call:ended', payload);
  }

  /**
   * The time of connection is kept in the row and not in RunningCall. A row that is gone counts as
   * no media.
   */
  #hasMedia({ id }: RunningCall): boolean {
    return (findCall(this.service.database, id)?.connectedAt ?? null) !== null;
  }

  #hungUp(call: RunningCall): CallResult {
    return this.#hasMedia(call) ? 'completed' : 'cancelled';
  }

  #broken(call: RunningCall): CallResult {
    return this.#hasMedia(call) ? 'interrupted' : 'connection_failed';
  }

  #setDeadline(call: RunningCall, time: number, work: () => void): void {
    clearTimeout(call.deadline);
    call.deadline = setTimeout(work, time);
  }

  #clearTimers(call: RunningCall): void {
    for (const timer of [call.deadline, call.caller.absence, call.callee?.absence]) clearTimeout(timer);
  }

  /**
   * The call leaves the map and loses its timers first, so no timer can end it a second time.
   * Callers work out the result beforehand from the row, which #record then closes.
   */
  #finish(call: RunningCall, reason: string, result: CallResult): void {
    const { realtime } = this.service;
    this.#calls.delete(call.id);
    this.#clearTimers(call);
    // #record gives null when the row is gone with its chat; both sides must still hear that the
    // call is over.
    const ended = this.#record(call.id, reason, result) ?? { callId: call.id, reason, result };
    realtime.toSession(call.caller.sessionId, 'call:ended', ended);
    if (call.callee) realtime.toSession(call.callee.sessionId, 'call:ended', ended);
    else realtime.toUser(call.calleeId, 'call:ended', ended);
  }

  /**
   * Closes the call in the history and notifies both users once. If its chat has been deleted, there is nothing to do.
   */
  #record(callId: string, reason: string, result: CallResult): object | null {
    const { database, clock, timeline, realtime, people, pushes } = this.service;
    return database.write(() => {
      // The condition on endedAt keeps the first ending: closing a closed row again changes
      // neither its result nor its time.
      database.run(
        'UPDATE calls SET status = ?, reason = ?, endedAt = ? WHERE id = ? AND endedAt IS NULL',
        result,
        reason,
        clock(),
        callId,
      );
      const call = findCall(database, callId);
      if (!call) return null;
      const record = presentCall(call);
      const isMissed = isMissedIncomingCall(record, call.calleeId);
      // The entry carries the time that start() took from the timeline, so it stands where the
      // call began and not where it ended.
      timeline.append(call.chatId, {
        id: callId,
        kind: 'call',
        authorId: call.callerId,
        counts: isMissed,
        at: call.startedAt,
      });
      realtime.toUsers([call.callerId, call.calleeId], 'call:history_updated', record);
      if (isMissed) pushes.missedCall(call, people.nameFor(call.calleeId, people.require(call.callerId)));
      return endOf(call);
    });
  }

  /** Returns the call if it still runs; otherwise repeats the end event for a side that missed it. */
  #running(connection: Connection, callId: string): RunningCall | undefined {
    const running = this.#calls.get(callId);
    if (!running) this.repeatEnd(connection, callId);
    return running;
  }
}

/**
 * Builds the end event from the row alone, so a side that asks later through repeatEnd() gets the
 * same content as at the end itself. connectedAt is left out when there is none.
 */
function endOf(call: CallRow) {
  const { status, mediaConnected, connectedAt } = presentCall(call);
  return {
    callId: call.id,
    reason: call.reason,
    result: status,
    mediaConnected,
    ...(connectedAt ? { connectedAt } : {}),
  };
}
