/*
 * Builds the parts of an account's protected chats and puts their methods side by side on one
 * object. The parts are made in order of need around one DeviceLink and one group log;
 * CryptoTransport hands them to Facade and then names, field by field, the method of the part that
 * does the work. No protocol logic sits here, so a change of behaviour belongs in the part. Names
 * agree on both sides except for chatState, which is groupState of the groups.
 */
import { Actions } from './actions';
import { Attachments } from './attachments';
import { Contacts } from './contacts';
import { DeviceLink } from './device-link';
import { Facade, method } from './facade';
import { Enrollment } from './groups/enrollment';
import { createGroupLog } from './groups/group-log';
import { SelfGroup } from './groups/self-group';
import { History } from './history';
import { Notifications } from './notifications';

/**
 * Taken from the constructor of DeviceLink, so that a new argument there passes through the
 * function and the constructor below without being listed again.
 */
type Place = ConstructorParameters<typeof DeviceLink>;

/** The parts of an account's protected chats. */
export function createChatParts(...place: Place) {
  // Every part gets this same link, and so they work with one store and one identity.
  const link = new DeviceLink(...place);
  const log = createGroupLog(link);
  // CryptoTransport exposes none of its methods directly: Contacts uses it to sync the user's own
  // group and to publish pins.
  const selfGroup = new SelfGroup(link, log);
  const enrollment = new Enrollment(link, log);
  const attachments = new Attachments(link, log);
  const histories = new History(link, log, attachments);
  // Comes after the attachments, histories and enrolment because it takes them as arguments; using
  // a const before its declaration would throw.
  const actions = new Actions(link, log, attachments, histories, enrollment);
  const contacts = new Contacts(link, log, selfGroup);
  const notifications = new Notifications(link, log, histories);
  return { link, log, selfGroup, enrollment, attachments, histories, actions, contacts, notifications };
}

/**
 * Follows from what the function returns, so a part added there can be reached through parts with
 * its type.
 */
export type ChatParts = ReturnType<typeof createChatParts>;

/** The client of the protected-chat protocol. `ProtectedChats` says what screens may call. */
export class CryptoTransport extends Facade<ChatParts> {
  constructor(...place: Place) {
    // The fields below are initialised right after super returns and read this.parts, so the parts
    // must be built within this call.
    super(createChatParts(...place));
  }

  // This device
  readonly identity = method(this.parts.link, 'identity');
  readonly sign = method(this.parts.link, 'sign');
  readonly request = method(this.parts.link, 'request');
  readonly isRevoked = method(this.parts.log.rosters, 'isRevoked');
  readonly registerFirstDevice = method(this.parts.log.rosters, 'registerFirstDevice');
  readonly ensureKeyPackage = method(this.parts.log.keyPackages, 'ensureKeyPackage');
  readonly publishKeyPackage = method(this.parts.log.keyPackages, 'publishKeyPackage');
  readonly bindPushInstallation = method(this.parts.notifications, 'bindPushInstallation');

  // Groups
  readonly chatState = method(this.parts.log.groups, 'groupState');
  readonly joinWelcomes = method(this.parts.log.welcomes, 'joinWelcomes');
  /**
   * The approval of a group reset ends with this same method, so a change to it is felt there too.
   */
  readonly sync = method(this.parts.log.receiving, 'sync');
  readonly updateLeaf = method(this.parts.log.membership, 'updateLeaf');
  readonly maintainGroupMaterial = method(this.parts.log.membership, 'maintainGroupMaterial');
  readonly beginDirect = method(this.parts.enrollment, 'beginDirect');
  readonly resumeEnrollment = method(this.parts.enrollment, 'resumeEnrollment');
  readonly admitBeforeLeaving = method(this.parts.enrollment, 'admitBeforeLeaving');
  readonly noteLeft = method(this.parts.enrollment, 'noteLeft');

  // Reading
  readonly protectedAmong = method(this.parts.histories, 'protectedAmong');
  readonly checkPartners = method(this.parts.histories, 'checkPartners');
  readonly history = method(this.parts.histories, 'history');
  readonly incrementalHistory = method(this.parts.histories, 'incrementalHistory');
  readonly localHistory = method(this.parts.histories, 'localHistory');
  readonly recentHistory = method(this.parts.histories, 'recentHistory');
  readonly localPreviews = method(this.parts.histories, 'localPreviews');
  readonly latestMessage = method(this.parts.histories, 'latestMessage');
  readonly localContent = method(this.parts.histories, 'localContent');
  readonly sharedLocal = method(this.parts.histories, 'sharedLocal');

  // Writing
  readonly send = method(this.parts.log.sending, 'send');
  readonly sendAttachments = method(this.parts.attachments, 'sendAttachments');
  readonly action = method(this.parts.actions, 'action');
  readonly forward = method(this.parts.actions, 'forward');
  readonly sendCopy = method(this.parts.actions, 'sendCopy');
  readonly pendingStatus = method(this.parts.actions, 'pendingStatus');
  readonly unsentMessages = method(this.parts.actions, 'unsentMessages');
  readonly cancelPending = method(this.parts.actions, 'cancelPending');

  // People and trust
  readonly contactStates = method(this.parts.log.rosters, 'contactStates');
  readonly continueUnverified = method(this.parts.log.rosters, 'continueUnverified');
  readonly verifyContact = method(this.parts.contacts, 'verifyContact');
  /**
   * Throws unless the contact's status is 'verified' at that moment; it doesn't verify anyone
   * itself.
   */
  readonly approveGroupReset = method(this.parts.contacts, 'approveGroupReset');

  // Notifications
  readonly notificationContext = method(this.parts.notifications, 'notificationContext');
  readonly notification = method(this.parts.notifications, 'notification');
}
