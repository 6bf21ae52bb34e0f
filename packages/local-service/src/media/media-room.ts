/*
 * Keeps the members of one room, tells them about each other and offers them each other's tracks.
 * A member is first added, then activated, and its tracks are offered only from then on; leaving
 * and being replaced both go through #end. A single interval drives the quality reviews, the
 * reception reports and the detection of speakers. The owner follows along through RoomEvents and
 * drops the room when it is emptied.
 */
import {
  DisconnectReason,
  ParticipantInfo_State,
  ParticipantUpdate,
  SpeakerInfo,
  SpeakersChanged,
} from '@livekit/protocol';
import type { MediaEvents } from './media-rooms';
import type { Member } from './member';
import { newId, type PublishedTrack } from './published-track';
import type { Message } from './signalling';

const TICK = 300;
/**
 * With ticks of 300 ms, reception is reported about every 900 ms.
 */
const TICKS_BETWEEN_REPORTS = 3;
/** In decibels relative to the loudest possible sound. */
const QUIETEST_SPEECH = -35;
/** After this many ticks without speech, somebody counts as silent. */
const LONGEST_PAUSE = 2;

export interface RoomEvents {
  emit(name: keyof MediaEvents, member: Member): void;
  /** The service has removed the member. */
  dismissed(member: Member, reason: DisconnectReason): void;
  emptied(): void;
}

/** The members of a room and the tracks that they send each other. */
export class MediaRoom {
  readonly sid = newId('RM');
  readonly #members = new Map<string, Member>();
  /** The speakers' levels as the clients know them, and for how long each has been quiet. */
  readonly #speakers = new Map<Member, { level: number; pause: number }>();
  /**
   * Starts with the room and stops only in remove, when the last member goes, so a new room needs
   * a member who leaves again to end it.
   */
  readonly #timer = setInterval(() => this.#tick(), TICK);
  #ticks = 0;

  constructor(
    readonly name: string,
    private readonly events: RoomEvents,
  ) {}

  all(): Member[] {
    return [...this.#members.values()];
  }

  others(than: Member): Member[] {
    return this.all().filter((member) => member !== than);
  }

  member(identity: string): Member | undefined {
    return this.#members.get(identity);
  }

  /** Replaces a member with the same identity. */
  add(member: Member): void {
    const former = this.#members.get(member.identity);
    // Taken out before #end, so that the former member isn't sent the news of its own end. Calling
    // remove instead would stop the timer and report the room as emptied if nobody else was in it.
    this.#members.delete(member.identity);
    if (former) this.#end(former, DisconnectReason.DUPLICATE_IDENTITY);
    this.#members.set(member.identity, member);
  }

  activate(member: Member): void {
    // Set before the announcement, because info() derives the ACTIVE state from it.
    member.isActive = true;
    this.announce(member);
    this.events.emit('joined', member);
    // A listener may have refused the member.
    if (this.#members.get(member.identity) !== member) return;
    for (const track of member.tracks.values()) this.#offer(track, member);
    // Later messages contain only changes, so a newcomer needs the present speakers once.
    const speakers = [...this.#speakers].map(([speaker, { level }]) => speakerInfo(speaker, level));
    if (speakers.length > 0)
      member.send({ case: 'speakersChanged', value: new SpeakersChanged({ speakers }) });
  }

  remove(member: Member, reason?: DisconnectReason): void {
    // Compares the object, not just the identity: a replaced member that is removed late must not
    // take its successor out.
    if (this.#members.get(member.identity) !== member) return;
    this.#members.delete(member.identity);
    this.#end(member, reason);
    if (this.#members.size > 0) return;
    clearInterval(this.#timer);
    this.events.emptied();
  }

  /** Sends the member's current state to everyone in the room. */
  announce(member: Member): void {
    const value = new ParticipantUpdate({ participants: [member.info()] });
    this.#broadcast({ case: 'update', value });
  }

  announceTracks(member: Member): void {
    this.announce(member);
    this.events.emit('tracks', member);
  }

  publish(member: Member, track: PublishedTrack): void {
    // A source that was muted by the service stays so for tracks that are published later.
    track.isSilenced = member.silenced.has(track.source);
    member.tracks.set(track.info.sid, track);
    this.announceTracks(member);
    // Tracks of a member who isn't active yet are offered by activate.
    if (member.isActive) this.#offer(track, member);
  }

  /** What the member can receive: nothing from others who are still connecting, since they may be refused. */
  tracksFor(member: Member): { track: PublishedTrack; publisher: Member }[] {
    return this.others(member)
      .filter(({ isActive }) => isActive)
      .flatMap((publisher) => [...publisher.tracks.values()].map((track) => ({ track, publisher })));
  }

  unpublish(member: Member, track: PublishedTrack): void {
    member.tracks.delete(track.info.sid);
    for (const other of this.others(member)) other.withdrawTrack(track);
    this.announceTracks(member);
  }

  #offer(track: PublishedTrack, publisher: Member): void {
    for (const other of this.others(publisher)) other.receiveTrack(track, publisher);
  }

  #end(member: Member, reason?: DisconnectReason): void {
    for (const other of this.others(member)) {
      for (const track of member.tracks.values()) other.withdrawTrack(track);
    }
    this.#speakers.delete(member);
    member.end(reason);
    if (reason !== undefined) this.events.dismissed(member, reason);
    const value = new ParticipantUpdate({ participants: [member.info(ParticipantInfo_State.DISCONNECTED)] });
    this.#broadcast({ case: 'update', value });
    // Members who never became active were never reported as joined, so they don't leave either.
    if (member.isActive) this.events.emit('left', member);
  }

  #broadcast(message: Message): void {
    for (const member of this.#members.values()) member.send(message);
  }

  #tick(): void {
    this.#ticks++;
    this.#followSpeakers();
    for (const member of this.#members.values()) {
      for (const track of member.tracks.values()) track.reviewQuality();
      if (this.#ticks % TICKS_BETWEEN_REPORTS === 0) member.reportReception();
    }
  }

  /** Sends clients only the changes. */
  #followSpeakers(): void {
    const changes: SpeakerInfo[] = [];
    for (const member of this.#members.values()) {
      const microphone = [...member.tracks.values()].find(({ source }) => source === 'microphone');
      const loudest = microphone?.takeLoudest() ?? Number.NEGATIVE_INFINITY;
      const known = this.#speakers.get(member);
      if (loudest > QUIETEST_SPEECH) {
        // Rounds the amplitude up to eighths, so that small fluctuations send nothing. For
        // example, -20 dB is 0.1, times 8 is 0.8, rounded up 1, which gives 0.125. Rounding up
        // also keeps the level of a speaker above 0, which would mean silence.
        const level = Math.ceil(8 * 10 ** (loudest / 20)) / 8;
        this.#speakers.set(member, { level, pause: 0 });
        if (level !== known?.level) changes.push(speakerInfo(member, level));
      } else if (known && (microphone?.isMuted !== false || ++known.pause >= LONGEST_PAUSE)) {
        // A muted or missing microphone ends the speech at once. Otherwise the condition above
        // counts the quiet ticks, and the second one in a row leads here, after about 600 ms.
        this.#speakers.delete(member);
        changes.push(speakerInfo(member, 0));
      }
    }
    if (changes.length === 0) return;
    this.#broadcast({ case: 'speakersChanged', value: new SpeakersChanged({ speakers: changes }) });
  }
}

function speakerInfo({ sid }: Member, level: number): SpeakerInfo {
  return new SpeakerInfo({ sid, level, active: level > 0 });
}
