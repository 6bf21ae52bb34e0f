/*
 * Turns the untyped body of a posted event into a PostedCommit or a PostedApplication. readEvent
 * first reads what both kinds share, then the roster versions and target of a commit, or the
 * routing of an application event in a chat. Nothing here looks at stored data: a wrong shape is
 * refused at once, while an outdated position passes and is refused later by GroupEvents.
 */
import { type DeferredEnvelope, MOST_DEFERRED_COPIES } from '@nadri/shared/e2ee/deferred-history';
import type { ApplicationRouting } from '@nadri/shared/e2ee/history-types';
import { isPlainRecord } from '@nadri/shared/values';
import type { DraftVersion } from '../chats/drafts';
import { Fields } from '../core/fields';
import { badRequest } from '../core/http-error';
import { readBytes } from './signatures';

const MIB = 1024 * 1024;
/** One message or commit with its copies for devices that join later. */
export const EVENT_BODY_LIMIT = 16 * MIB;
const MOST_ATTACHMENTS = 20;
/**
 * The maximum for the ciphertext of one envelope: 1.5 * 1,048,576 = 1,572,864.
 */
const LONGEST_ENVELOPE_TEXT = 1.5 * MIB;
/**
 * One to 128 characters, beginning with a letter or digit: "m:1" fits, ":m1" doesn't.
 */
const MESSAGE_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/;

const APPLICATION_KINDS = ['message', 'edit', 'reaction', 'pin', 'unpin', 'delete'] as const;
export type ApplicationKind = (typeof APPLICATION_KINDS)[number];

const MEMBERSHIP_ACTIONS = ['add', 'remove', 'suspend', 'update', 'refresh'] as const;

interface PostedEvent {
  bytes: string;
  clientEventId: string;
  /** The position in the log for which the sender made the event. */
  expectedSequence: number;
  expectedEpoch: number;
}

export interface PostedCommit extends PostedEvent {
  kind: 'commit';
  membershipAction: (typeof MEMBERSHIP_ACTIONS)[number];
  /** Absent for the sender's own leaf. */
  targetDeviceId?: string;
  keyPackageId?: string;
  refreshWelcomeId?: string;
  /**
   * The roster version of each user as the sender knew it. The values may stay unknown, because
   * GroupEvents compares them strictly with the stored numbers.
   */
  expectedRosterVersions: Record<string, unknown>;
}

export interface PostedApplication extends PostedEvent {
  kind: 'application';
  /** Absent in the group of the own devices. */
  routing?: Routing;
}

export interface Routing extends ApplicationRouting {
  /** As posted; absent means "message". */
  applicationKind?: ApplicationKind;
  messageId?: string;
  targetMessageId: string | null;
  targetSequence: number | null;
  moderation: boolean;
  attachmentObjectIds: string[];
  deferredEnvelopes: DeferredEnvelope[];
  draftVersion?: DraftVersion;
}

export function readEvent(
  source: unknown,
  userId: string,
  isSelf: boolean,
): PostedCommit | PostedApplication {
  const body = new Fields(source);
  const event = readPlace(body);
  if (body.choice('kind', ['commit', 'application']) === 'application') {
    // Routing fields posted to the own devices' group are ignored, and without routing GroupEvents
    // skips the steps that concern a chat.
    return { kind: 'application', ...event, ...(isSelf ? {} : { routing: readRouting(body) }) };
  }
  // The own devices' group has a single user, so its commits post one number. For example, 7
  // becomes { [userId]: 7 }, and both sorts of group can be compared in the same way.
  const versions = isSelf
    ? { [userId]: body.integer('expectedRosterVersion') }
    : body.value('expectedRosterVersions');
  if (!isPlainRecord(versions)) throw badRequest('expectedRosterVersions must be an object');
  return {
    kind: 'commit',
    ...event,
    membershipAction: body.choice('membershipAction', MEMBERSHIP_ACTIONS),
    targetDeviceId: body.optionalUuid('targetDeviceId'),
    keyPackageId: body.optionalText('keyPackageId'),
    refreshWelcomeId: body.optionalText('refreshWelcomeId'),
    expectedRosterVersions: versions,
  };
}

/**
 * The bytes stay text as posted, so that a repeated event can be compared with the stored one.
 */
function readPlace(body: Fields): PostedEvent {
  return {
    bytes: readBytes(body, 'bytes', EVENT_BODY_LIMIT),
    clientEventId: body.uuid('clientEventId'),
    expectedSequence: body.integer('expectedSequence'),
    expectedEpoch: body.integer('expectedEpoch'),
  };
}

function readRouting(body: Fields): Routing {
  const applicationKind = body.optionalChoice('applicationKind', APPLICATION_KINDS);
  const id = { pattern: MESSAGE_ID };
  // A posted applicationKind makes messageId mandatory. With neither of them the event still
  // counts as a message, and its clientEventId then serves as its id in the timeline.
  const messageId = applicationKind ? body.text('messageId', id) : body.optionalText('messageId', id);
  const version = body.value('draftVersion');
  // The loose comparison treats null like an absent version; both mean that no draft was sent.
  const draft = version == null ? undefined : new Fields(version);
  return {
    applicationKind,
    messageId,
    targetMessageId: body.optionalText('targetMessageId', id) ?? null,
    targetSequence: body.value('targetSequence') == null ? null : body.integer('targetSequence', { min: 1 }),
    moderation: body.optionalBoolean('moderation') ?? false,
    attachmentObjectIds: body.value('attachmentObjectIds') ? readObjectIds(body, 'attachmentObjectIds') : [],
    deferredEnvelopes: body.value('deferredEnvelopes')
      ? body.list('deferredEnvelopes', MOST_DEFERRED_COPIES).map(readEnvelope)
      : [],
    draftVersion: draft && { revision: draft.integer('revision'), mutationId: draft.text('mutationId') },
  };
}

/**
 * Also reads the objects of a cancellation. A repeated id refuses the whole list: ['a', 'a'] has
 * two entries but a set of size 1.
 */
export function readObjectIds(body: Fields, name: string): string[] {
  const ids = body.textList(name, MOST_ATTACHMENTS);
  if (new Set(ids).size !== ids.length) throw badRequest(`${name} must not repeat`);
  return ids;
}

/**
 * Checks the shape only. Whether the recipient, its key and the signature are right is decided
 * when GroupEvents keeps the copies.
 */
function readEnvelope(source: unknown): DeferredEnvelope {
  const fields = new Fields(source);
  // The comparison is strict, so the text "1" is refused as well.
  if (fields.value('formatVersion') !== 1) throw badRequest('formatVersion must be 1');
  return {
    formatVersion: 1,
    recipientUserId: fields.uuid('recipientUserId'),
    recipientDeviceId: fields.uuid('recipientDeviceId'),
    recipientPublicKey: fields.text('recipientPublicKey'),
    ephemeralPublicKey: fields.text('ephemeralPublicKey'),
    nonce: fields.text('nonce'),
    ciphertext: fields.text('ciphertext', { max: LONGEST_ENVELOPE_TEXT }),
    signature: fields.text('signature'),
  };
}
