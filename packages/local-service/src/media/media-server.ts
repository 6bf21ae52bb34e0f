/*
 * Opens websockets for clients whose token is accepted and puts them into rooms, which are created
 * on demand and forgotten when empty. An upgrade request is checked first, then waits for the
 * native library, and only then enters a room, resumes an earlier participant or is told why it
 * was removed. Room events are passed on to the registered listeners. Closing removes all members
 * before it releases the library, which depends on that order.
 */
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { DisconnectReason, LeaveRequest_Action, ReconnectResponse } from '@livekit/protocol';
import type { FastifyInstance } from 'fastify';
import { type WebSocket, WebSocketServer } from 'ws';
import { HttpError } from '../core/http-error';
import type { Clock } from '../core/time';
import { MediaRoom } from './media-room';
import type { MediaEvents, MediaGrant, MediaParticipant, MediaRooms, MediaSource } from './media-rooms';
import { releaseNativeConnections, useNativeConnections } from './native-connection';
import { Participant } from './participant';
import { RecordedScreen, Recording } from './recorded-screen';
import { dismiss, LONGEST_ABSENCE, sendTo } from './signalling';
import { type Admission, MediaTokens } from './tokens';

/** A client's longest messages describe its connections. */
const LONGEST_MESSAGE = 1024 * 1024;

type Listeners = { [Name in keyof MediaEvents]: Set<MediaEvents[Name]> };

/** The media rooms. Clients with a token connect through a websocket on the service's own port. */
export class MediaServer implements MediaRooms {
  readonly #tokens: MediaTokens;
  readonly #sockets = new WebSocketServer({ noServer: true, maxPayload: LONGEST_MESSAGE });
  readonly #rooms = new Map<string, MediaRoom>();
  readonly #listeners: Listeners = { joined: new Set(), left: new Set(), tracks: new Set() };
  /** Why participants were removed, for clients that were disconnected at that time. */
  readonly #reasons = new Map<string, DisconnectReason>();
  readonly #restrictions: Parameters<MediaRooms['restrict']>[0][] = [];
  /**
   * Shared by all clients, so that useNativeConnections is called once, matching the single
   * release in #closeAll.
   */
  #library: Promise<void> | null = null;
  #isClosed = false;

  constructor(http: FastifyInstance, secret: string, clock: Clock) {
    this.#tokens = new MediaTokens(secret, clock);
    // When a websocket is refused, clients request the reason here.
    http.get('/rtc/validate', { config: { public: true } }, async (request) => {
      const { access_token: token } = request.query as Record<string, unknown>;
      if (typeof token !== 'string' || !this.#isWelcome(this.#tokens.read(token)))
        throw new HttpError(401, 'The token is not valid');
      return 'success';
    });
    http.server.on('upgrade', (request, socket, head) => this.#upgrade(request, socket, head));
    // Closing the server waits for open sockets.
    http.addHook('preClose', async () => this.#closeAll());
  }

  token(grant: MediaGrant): string {
    return this.#tokens.sign(grant);
  }

  participants(room: string): MediaParticipant[] {
    const members = this.#rooms.get(room)?.all() ?? [];
    return members.filter(({ isActive }) => isActive).map((member) => member.view());
  }

  mute(room: string, identity: string, source: MediaSource, muted: boolean): void {
    const member = this.#rooms.get(room)?.member(identity);
    // Without a change there is nothing to announce, so repeated calls cause no 'tracks' events.
    if (!member || member.silenced.has(source) === muted) return;
    member.silence(source, muted);
    this.#rooms.get(room)?.announceTracks(member);
  }

  allow(room: string, identity: string, sources: readonly MediaSource[]): void {
    const member = this.#rooms.get(room)?.member(identity);
    if (!member || sources.every((source) => member.admission.sources.includes(source))) return;
    member.admission.sources = [...new Set([...member.admission.sources, ...sources])];
    // Signed from the admission that was just extended, so the client's next reconnection brings
    // the added sources along.
    member.send({ case: 'refreshToken', value: this.token(member.admission) });
    this.#rooms.get(room)?.announce(member);
  }

  remove(room: string, identity: string): void {
    // Revoked even if nobody with this identity is present, since a token may be waiting to be
    // used.
    this.#tokens.revoke(room, identity);
    const member = this.#rooms.get(room)?.member(identity);
    if (member) this.#rooms.get(room)?.remove(member, DisconnectReason.PARTICIPANT_REMOVED);
  }

  restrict(mayStay: Parameters<MediaRooms['restrict']>[0]): () => void {
    this.#restrictions.push(mayStay);
    return () => {
      // Recorded screens are left out, as they have no client. #clients returns a new array, so
      // removing during the loop skips nobody.
      for (const { admission } of this.#clients()) {
        if (!mayStay(admission)) this.remove(admission.room, admission.identity);
      }
    };
  }

  close(room: string): void {
    this.#tokens.revoke(room);
    const open = this.#rooms.get(room);
    for (const member of open?.all() ?? []) open?.remove(member, DisconnectReason.ROOM_DELETED);
  }

  shareRecording(grant: Omit<MediaGrant, 'sources'>, file: Buffer): void {
    const admission = { metadata: '', ...grant, sources: ['screen_share'] as const, issue: 0 };
    const member = new RecordedScreen(admission, new Recording(file));
    const room = this.#room(grant.room);
    room.add(member);
    // A recording has no connection to wait for. Since it is active before it publishes, publish
    // offers the track to the others itself.
    room.activate(member);
    room.publish(member, member.track);
  }

  on<Name extends keyof MediaEvents>(name: Name, listener: MediaEvents[Name]): () => void {
    this.#listeners[name].add(listener);
    return () => this.#listeners[name].delete(listener);
  }

  /** Simulates a lost network for the clients' sockets. Sound and video continue. */
  cutSockets(): void {
    for (const participant of this.#clients()) participant.cutSocket();
  }

  /** Ends the connections that carry sound and video. */
  cutMedia(): void {
    for (const participant of this.#clients()) participant.cutMedia();
  }

  #clients(): Participant[] {
    const members = [...this.#rooms.values()].flatMap((room) => room.all());
    return members.filter((member) => member instanceof Participant);
  }

  #isWelcome(admission: Admission | null): admission is Admission {
    return (
      admission !== null &&
      !this.#tokens.isRevoked(admission) &&
      this.#restrictions.every((mayStay) => mayStay(admission))
    );
  }

  #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    const [pathname = '', query] = (request.url ?? '').split('?', 2);
    const searchParams = new URLSearchParams(query);
    // Other paths are left untouched for other listeners to 'upgrade'.
    if (pathname !== '/rtc' && !pathname.startsWith('/rtc/')) return;
    // An error without a listener would be thrown and could end the process.
    socket.on('error', () => socket.destroy());
    // Clients try a newer protocol first and use this one if that fails.
    if (pathname !== '/rtc') {
      refuse(socket, '404 Not Found');
      return;
    }
    const admission = this.#tokens.read(searchParams.get('access_token') ?? '');
    const reason = this.#reasons.get(searchParams.get('sid') ?? '');
    // A participant who was removed may have a revoked token but still gets past this check with a
    // known sid. That only leads to the reason being sent, not into a room.
    if (!admission || (reason === undefined && !this.#isWelcome(admission))) {
      refuse(socket, '401 Unauthorized');
      return;
    }
    // Answered at once: another listener ends the requests that are still unanswered after a second.
    this.#sockets.handleUpgrade(request, socket, head, (client) => {
      client.on('error', () => client.terminate());
      // Loading the library takes time, and messages that arrive before the participant listens
      // would be lost. Reading goes on with resume below.
      client.pause();
      this.#library ??= useNativeConnections();
      this.#library
        .then(() => {
          // The service may have closed while this client was waiting, and nobody may enter a room
          // after #closeAll has emptied them.
          if (this.#isClosed) return client.terminate();
          if (reason === undefined) this.#enter(client, admission, searchParams);
          else {
            // Clients only accept the reason after a successful reconnection.
            sendTo(client, { case: 'reconnect', value: new ReconnectResponse() });
            dismiss(client, LeaveRequest_Action.DISCONNECT, reason);
          }
          client.resume();
        })
        .catch((error) => {
          console.error('A media connection could not be opened:', error);
          client.terminate();
        });
    });
  }

  #enter(socket: WebSocket, admission: Admission, query: URLSearchParams): void {
    if (query.get('reconnect') === '1') {
      const member = this.#rooms.get(admission.room)?.member(admission.identity);
      // The sid has to match too, because the same identity may have joined again from another
      // client in the meantime.
      const isKnown = member instanceof Participant && member.sid === query.get('sid');
      if (!isKnown || !member.resume(socket)) {
        dismiss(socket, LeaveRequest_Action.RECONNECT, DisconnectReason.STATE_MISMATCH);
      }
      return;
    }
    const room = this.#room(admission.room);
    const participant = new Participant(room, admission, query.get('auto_subscribe') !== '0');
    // Ends a former participant with the same identity before the new one starts to join.
    room.add(participant);
    participant.join(socket);
  }

  #room(name: string): MediaRoom {
    const open = this.#rooms.get(name);
    if (open) return open;
    const room = new MediaRoom(name, {
      emit: (event, member) => this.#emit(event, member.view()),
      dismissed: ({ sid }, reason) => {
        this.#reasons.set(sid, reason);
        // Reasons are forgotten after twice the longest absence, so the map doesn't grow forever.
        // Without unref, the timer would keep the process running.
        setTimeout(() => this.#reasons.delete(sid), 2 * LONGEST_ABSENCE).unref();
      },
      emptied: () => this.#rooms.delete(name),
    });
    this.#rooms.set(name, room);
    return room;
  }

  #emit(event: keyof MediaEvents, participant: MediaParticipant): void {
    for (const listener of this.#listeners[event]) {
      // A listener that throws must not keep the others from being called, nor interrupt the room
      // in the middle of a change.
      try {
        listener(participant);
      } catch (error) {
        console.error(`A listener to "${event}" failed:`, error);
      }
    }
  }

  async #closeAll(): Promise<void> {
    this.#isClosed = true;
    // Without a reason, the rooms don't report the members as dismissed, so no reasons are stored
    // and no timers started.
    for (const room of this.#rooms.values()) for (const member of room.all()) room.remove(member);
    for (const socket of this.#sockets.clients) socket.terminate();
    if (!this.#library) return;
    // Closing goes on even if loading failed. useNativeConnections counts its user before the
    // import, so the release is balanced in that case as well.
    await this.#library.catch(() => {});
    releaseNativeConnections();
  }
}

function refuse(socket: Duplex, status: string): void {
  // An upgrade comes with a bare socket instead of a response object, so the HTTP answer is
  // written by hand.
  socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`);
}
