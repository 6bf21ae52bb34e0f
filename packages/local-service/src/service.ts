import type { PreviewFetcher } from '@nadri/shared/e2ee/link-preview';
import type { FastifyInstance } from 'fastify';
import type { Avatars } from './accounts/avatars';
import type { People } from './accounts/people';
import type { ChatDirectory } from './chats/chat-directory';
import type { Drafts } from './chats/drafts';
import type { Invites } from './chats/invites';
import type { Retirement } from './chats/retirement';
import type { Timeline } from './chats/timeline';
import type { VoiceSeats } from './communities/voice-seats';
import type { AnsweredRequests } from './core/answered-requests';
import type { Database } from './core/database';
import type { Mailbox } from './core/mailbox';
import type { ObjectStore } from './core/object-store';
import type { Realtime } from './core/realtime';
import type { Sessions } from './core/sessions';
import type { Clock } from './core/time';
import type { MediaRooms } from './media/media-rooms';
import type { PushRegistrations } from './push/push-registrations';
import type { PushSender } from './push/push-sender';
import type { Pushes } from './push/pushes';

export interface ServiceSettings {
  /** Origins of pages besides those of this machine. */
  allowedOrigins: readonly string[];
  /** The public web address that invitations and mails point to. */
  webOrigin: string;
  accessTokenSeconds: number;
  /** How much work an attempt at a password is. Those that are stored have to be checked with the same. */
  passwordCost: number;
  /** Given to both sides of a call. On one machine none is needed. */
  iceServers: readonly object[];
  /** Fetches pages for link previews; the network when absent. */
  previewFetcher?: PreviewFetcher;
  /** Hands messages to the browsers' push services; the network when absent. */
  pushSender?: PushSender | undefined;
  /** How long a new video can't be played yet, as where it is converted first. */
  videoPreparationMs: number;
  /** "sample": meetings can be recorded, but each file is the same short sample instead of what was said. */
  recordings: 'off' | 'sample';
  /** The built browser edition, served when it is given. */
  webFolder?: string | undefined;
  /** What `/health` tells besides the status. */
  health?: object | undefined;
}

/** What every family of routes builds on. */
export interface Service {
  readonly settings: ServiceSettings;
  readonly clock: Clock;
  readonly database: Database;
  readonly http: FastifyInstance;
  readonly realtime: Realtime;
  readonly sessions: Sessions;
  readonly answered: AnsweredRequests;
  readonly objects: ObjectStore;
  readonly avatars: Avatars;
  readonly mailbox: Mailbox;
  readonly people: People;
  readonly chats: ChatDirectory;
  readonly timeline: Timeline;
  readonly drafts: Drafts;
  readonly invites: Invites;
  readonly retirement: Retirement;
  readonly voice: VoiceSeats;
  readonly media: MediaRooms;
  readonly pushes: Pushes;
  readonly pushRegistrations: PushRegistrations;
}

/** A folder of routes, their tables and their socket events. */
export interface Family {
  readonly name: string;
  /** Statements that create its tables, one step after another; a released step never changes. */
  readonly schema?: readonly string[];
  /** Registers routes and events. A returned function runs when the service closes. */
  start(service: Service): (() => void) | undefined;
}
