/*
 * Assembles the local service and starts it. The database and its basic tables come first, then
 * the shared parts, which are handed to one another through constructors, and finally the
 * families, which receive them together as one service object. Listening begins when all of these
 * are in place. The returned handle gives the real origin and a close function that takes things
 * down in a fixed order.
 */
import { randomBytes } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { PUBLIC_WEB_ORIGIN } from '@nadri/shared/configuration';
import { Avatars, avatarsSchema } from './accounts/avatars';
import { PASSWORD_COST } from './accounts/passwords';
import { People, peopleSchema } from './accounts/people';
import { AttachmentStore } from './attachments/attachment-store';
import { ChatDirectory, chatDirectorySchema } from './chats/chat-directory';
import { Drafts, draftsSchema } from './chats/drafts';
import { Invites } from './chats/invites';
import { Retirement, retirementSchema } from './chats/retirement';
import { Timeline, timelineSchema } from './chats/timeline';
import { VoiceSeats } from './communities/voice-seats';
import { AnsweredRequests, answeredRequestsSchema } from './core/answered-requests';
import { corsRules } from './core/cors';
import { Database } from './core/database';
import { Faults } from './core/faults';
import { createHttpServer } from './core/http-server';
import { Mailbox } from './core/mailbox';
import { ObjectStore } from './core/object-store';
import { Realtime } from './core/realtime';
import { readSecretFile } from './core/secret-file';
import { Sessions, sessionsSchema } from './core/sessions';
import { type Clock, MINUTE, SECOND } from './core/time';
import { families } from './families';
import type { MediaRooms } from './media/media-rooms';
import { MediaServer } from './media/media-server';
import { InstallationActivities } from './push/installation-activities';
import { PushRegistrations, pushSchema } from './push/push-registrations';
import { pushSender, readPushKeys } from './push/push-sender';
import { Pushes } from './push/pushes';
import type { Service, ServiceSettings } from './service';

export type { Fault } from './core/faults';
export type { Service } from './service';

export interface LocalServiceOptions extends Partial<ServiceSettings> {
  dataFolder: string;
  /** Any free one when 0. */
  port?: number;
  host?: string;
  /** Lets tests cause failures on purpose. Allowed in tests only. */
  faults?: boolean;
  /**
   * A time source in milliseconds, like Date.now. The same one goes to sessions, chats, media and
   * pushes, so moving it moves them together.
   */
  clock?: Clock;
  /** The rooms of voice channels and meetings; its own when absent. */
  media?: MediaRooms;
}

export interface LocalService {
  /** Where the service listens, without a trailing slash. Its socket uses the namespace "/ws". */
  readonly origin: string;
  readonly dataFolder: string;
  /** The running parts, for tests and for demonstration data. */
  readonly service: Service;
  /**
   * Null unless the faults option was switched on.
   */
  readonly faults: Faults | null;
  close(): Promise<void>;
}

/** Tables that every family builds on, in the order in which they refer to each other. */
const FOUNDATION = {
  answeredRequests: answeredRequestsSchema,
  sessions: sessionsSchema,
  avatars: avatarsSchema,
  people: peopleSchema,
  chatDirectory: chatDirectorySchema,
  timeline: timelineSchema,
  drafts: draftsSchema,
  retirement: retirementSchema,
  push: pushSchema,
};

export async function startLocalService(options: LocalServiceOptions): Promise<LocalService> {
  const { dataFolder, port = 3000, host = '127.0.0.1', clock = Date.now } = options;
  // Checked before anything is created, so a refused start leaves no folder or database behind.
  if (options.faults && process.env['NODE_ENV'] !== 'test') {
    throw new Error('Faults can only be switched on in tests');
  }
  // Replaces absent options with defaults; access tokens last 15 minutes, or 900 seconds. The
  // fetcher, push sender, web folder and health settings may stay undefined.
  const settings: ServiceSettings = {
    allowedOrigins: options.allowedOrigins ?? [],
    webOrigin: options.webOrigin ?? PUBLIC_WEB_ORIGIN,
    accessTokenSeconds: options.accessTokenSeconds ?? (15 * MINUTE) / SECOND,
    passwordCost: options.passwordCost ?? PASSWORD_COST,
    iceServers: options.iceServers ?? [],
    previewFetcher: options.previewFetcher,
    pushSender: options.pushSender,
    videoPreparationMs: options.videoPreparationMs ?? 0,
    recordings: options.recordings ?? 'off',
    webFolder: options.webFolder,
    health: options.health,
  };

  // Mode 0o700 lets just the owner enter a newly created folder, which will hold the signing key,
  // the mails and the database. An existing folder keeps its mode.
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 });
  const database = new Database(join(dataFolder, 'service.sqlite'));
  // Follows the order of the keys in FOUNDATION, so a table exists before another one refers to
  // it. Families add their own tables later.
  for (const [name, steps] of Object.entries(FOUNDATION)) database.migrate(name, steps);

  // Sessions and realtime need each other. The callback reads the realtime constant when it is
  // called, which must not happen before that constant is assigned further down; an earlier call
  // would throw.
  const sessions = new Sessions(
    database,
    clock,
    // It signs access tokens, so a leaked key allows signing in as any user.
    readSecretFile(join(dataFolder, 'signing.key'), () => randomBytes(32)),
    settings.accessTokenSeconds,
    (sessionId) => realtime.endSession(sessionId),
  );
  const cors = corsRules(settings.allowedOrigins);
  const http = await createHttpServer(cors, sessions);
  const faults = options.faults ? new Faults() : null;
  // These callbacks also refer to parts that are created below, so they may run only after
  // start-up has passed those lines. They act on the media server built here, even when the
  // options supply other rooms.
  faults?.install(http, {
    'cut-connections': () => {
      realtime.cutConnections();
      media.cutSockets();
    },
    'cut-media': () => media.cutMedia(),
  });
  const realtime = new Realtime(http.server, cors, database, sessions);
  const people = new People(database);
  const chats = new ChatDirectory(database, clock, people, realtime);
  const objects = new ObjectStore(join(dataFolder, 'objects'));
  const retirement = new Retirement(
    database,
    new AttachmentStore(database, objects, clock, settings.videoPreparationMs),
    realtime,
  );
  retirement.install(http);
  // Its secret is derived from the signing key for this one purpose, so the key itself is not
  // handed over.
  const media = new MediaServer(http, sessions.sign('media rooms'), clock);
  const timeline = new Timeline(database, clock, chats);
  const pushRegistrations = new PushRegistrations(database, clock);
  const pushKeys = readPushKeys(join(dataFolder, 'push-keys.json'));
  // Receives the chats and the timeline, so it has to be created after both. A sender from the
  // options replaces the one that uses the stored keys.
  const pushes = new Pushes(pushKeys.publicKey, {
    database,
    clock,
    chats,
    timeline,
    registrations: pushRegistrations,
    activities: new InstallationActivities(realtime, clock),
    send: settings.pushSender ?? pushSender(pushKeys),
  });
  const service: Service = {
    settings,
    clock,
    database,
    http,
    realtime,
    sessions,
    answered: new AnsweredRequests(database, clock),
    objects,
    avatars: new Avatars(database, new ObjectStore(join(dataFolder, 'avatars'))),
    mailbox: new Mailbox(join(dataFolder, 'mail'), clock),
    people,
    chats,
    timeline,
    drafts: new Drafts(database, realtime),
    invites: new Invites(),
    retirement,
    voice: new VoiceSeats(realtime),
    media: options.media ?? media,
    pushes,
    pushRegistrations,
  };

  // Collects the close functions of those families that return one.
  const closers: (() => void)[] = [];
  for (const family of families) {
    // A family's tables must exist before it starts, because it may use them at once.
    if (family.schema) database.migrate(family.name, family.schema);
    const close = family.start(service);
    if (close) closers.push(close);
  }
  // Open sockets would keep the server waiting while it closes, so realtime ends them before that.
  // The hook has to be registered before listening starts.
  http.addHook('preClose', async () => realtime.close());

  await http.listen({ port, host });
  const address = http.server.address() as AddressInfo;
  return {
    origin: `http://${host.includes(':') ? `[${host}]` : host}:${address.port}`,
    dataFolder,
    service,
    faults,
    // Requests stop first, then the families close, and the database goes last because the earlier
    // steps may still use it.
    close: async () => {
      await http.close();
      for (const close of closers) close();
      database.close();
    },
  };
}
