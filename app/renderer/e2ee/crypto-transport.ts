import { Actions } from './actions';
import { Attachments } from './attachments';
import { Contacts } from './contacts';
import { Enrollment } from './enrollment';
import { Facade, method } from './facade';
import { History } from './history';
import { Notifications } from './notifications';
import { SelfGroupTransport } from './self-group-transport';
import { SendingTransport } from './sending-transport';

type Place = ConstructorParameters<typeof SendingTransport>;

/** Who does what in an account's protected chats. */
export function createChatParts(...place: Place) {
  const log = new SendingTransport(...place);
  const selfGroup = new SelfGroupTransport(...place);
  const enrollment = new Enrollment(log);
  const attachments = new Attachments(log);
  const histories = new History(log, attachments);
  const actions = new Actions(log, attachments, histories);
  const contacts = new Contacts(log, selfGroup);
  const notifications = new Notifications(log, histories);
  return { log, selfGroup, enrollment, attachments, histories, actions, contacts, notifications };
}

export type ChatParts = ReturnType<typeof createChatParts>;

/** The client of the protected-chat protocol. `ProtectedChats` says what screens may call. */
export class CryptoTransport extends Facade<ChatParts> {
  constructor(...place: Place) {
    super(createChatParts(...place));
  }

  // This device
  readonly identity = method(this.parts.log, 'identity');
  readonly sign = method(this.parts.log, 'sign');
  readonly request = method(this.parts.log, 'request');
  readonly registerFirstDevice = method(this.parts.log, 'registerFirstDevice');
  readonly ensureKeyPackage = method(this.parts.log, 'ensureKeyPackage');
  readonly publishKeyPackage = method(this.parts.log, 'publishKeyPackage');
  readonly bindPushInstallation = method(this.parts.notifications, 'bindPushInstallation');

  // Groups
  readonly chatState = method(this.parts.log, 'chatState');
  readonly joinWelcomes = method(this.parts.log, 'joinWelcomes');
  readonly sync = method(this.parts.log, 'sync');
  readonly updateLeaf = method(this.parts.log, 'updateLeaf');
  readonly maintainGroupMaterial = method(this.parts.log, 'maintainGroupMaterial');
  readonly beginDirect = method(this.parts.enrollment, 'beginDirect');
  readonly resumeEnrollment = method(this.parts.enrollment, 'resumeEnrollment');

  // Reading
  readonly isProtectedHere = method(this.parts.histories, 'isProtectedHere');
  readonly history = method(this.parts.histories, 'history');
  readonly incrementalHistory = method(this.parts.histories, 'incrementalHistory');
  readonly localHistory = method(this.parts.histories, 'localHistory');
  readonly recentHistory = method(this.parts.histories, 'recentHistory');
  readonly localPreviews = method(this.parts.histories, 'localPreviews');
  readonly latestMessage = method(this.parts.histories, 'latestMessage');
  readonly localContent = method(this.parts.histories, 'localContent');
  readonly searchLocal = method(this.parts.histories, 'searchLocal');
  readonly sharedLocal = method(this.parts.histories, 'sharedLocal');

  // Writing
  readonly send = method(this.parts.log, 'send');
  readonly sendAgain = method(this.parts.log, 'sendAgain');
  readonly sendAttachments = method(this.parts.attachments, 'sendAttachments');
  readonly action = method(this.parts.actions, 'action');
  readonly forward = method(this.parts.actions, 'forward');
  readonly pendingStatus = method(this.parts.actions, 'pendingStatus');
  readonly unsentMessages = method(this.parts.actions, 'unsentMessages');
  readonly cancelPending = method(this.parts.actions, 'cancelPending');

  // People and trust
  readonly contactStates = method(this.parts.log, 'contactStates');
  readonly continueUnverified = method(this.parts.log, 'continueUnverified');
  readonly verifyContact = method(this.parts.contacts, 'verifyContact');
  readonly approveGroupReset = method(this.parts.contacts, 'approveGroupReset');

  // Notifications
  readonly notificationContext = method(this.parts.notifications, 'notificationContext');
  readonly notification = method(this.parts.notifications, 'notification');
}
