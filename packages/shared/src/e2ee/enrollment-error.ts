/* What a protected chat has to wait for, as its user reads it. */
export const enrollmentParticipantWaiting =
  'Защищённый чат ожидает подключения устройств участников. Отправка пока недоступна.';
export const groupAdmissionWaiting =
  'Новые ключи участника ждут подтверждения в этом чате. Один действующий участник должен открыть «Защита чата» и подтвердить подключение после сверки кода. Повторный сброс не нужен.';
export const enrollmentOwnKeyWaiting =
  'Другое ваше доверенное устройство ещё не подготовило доступный ключ для этого чата. Откройте на нём Nadri и подключите его к интернету. Подготовка продолжится автоматически; переписка и ключи сохраняются.';
export const enrollmentKeyWaiting =
  'Устройство участника ещё не подготовило ключ для защищённого чата. Попросите собеседника открыть Nadri и оставить его подключённым к интернету. Если у вас есть другое доверенное устройство, откройте Nadri и на нём. Текст сохранён; подготовка продолжится автоматически.';
export const enrollmentClaimWaiting =
  'Подготовка чата началась на другом вашем доверенном устройстве. Откройте на нём Nadri и оставьте его подключённым к интернету. Чат продолжит подготовку автоматически; переписка и ключи сохранятся.';
export const existingChatKeyWaiting =
  'Для подключения нужны свежие ключи группы. Откройте Nadri на другом доверенном устройстве участника. Текст сохранён; повторите отправку после подключения.';
export const existingChatPeerWaiting =
  'Попросите собеседника открыть этот чат в Nadri. Текст сохранён; повторите отправку после подключения переписки.';
export const recipientAdmissionWaiting =
  'Защищённый чат ещё подключается. Сообщение сохранено и отправится автоматически.';
export const newCodeWaiting =
  'Защитный код участника изменился. Откройте «Защита чата» в заголовке чата и сверьте новый код с этим человеком другим способом.';
/** A member's new credential is known but not in the group yet. Only that member's device can update it. */
export const groupAccessWaiting = 'Защищённый чат ожидает завершения обновления доступа.';
export const groupRekeyWaiting = 'Защищённый чат ожидает завершения обновления ключей.';

export const thisDeviceWaiting = 'Защищённый чат ожидает подключения этого устройства.';
export const draftsWaiting =
  'Черновики пока недоступны на этом устройстве. Ожидается подтверждение доверенным устройством.';
/** Another of the account's devices is about to change the group that they share. */
export const ownGroupWaiting = 'Self credential reconciliation pending';
export const ownGroupRekeyWaiting = 'Self group rekey required';

export const freshGroupKeysNeeded = 'Для подключения нужны свежие ключи группы.';

/** This device can't apply a member's change of the group, so another member has to add it again. */
export const groupChangeRefused =
  'Один из участников изменил ключи чата так, что это устройство не может их принять. Чат продолжится, когда другой участник откроет Nadri; история сохранена. Если чат долго не продолжается, создайте новый.';

/** The user has to say first whether this device is to join the account's new identity. */
export const accountResetElsewhere = 'ACCOUNT_RESET_ELSEWHERE';

/** A protected chat goes on without its user, as soon as others have done their part. */
export class ChatWaitingError extends Error {
  override readonly name = 'ChatWaitingError';
}

const KEY_WAITING_TEXTS = [
  enrollmentParticipantWaiting,
  enrollmentKeyWaiting,
  enrollmentOwnKeyWaiting,
  recipientAdmissionWaiting,
  newCodeWaiting,
  enrollmentClaimWaiting,
];

export const isGroupMaterialPending = (error: unknown): boolean =>
  (error instanceof Error && error.name === 'ChatWaitingError') ||
  (error instanceof DirectEnrollmentPending && isGroupMaterialPending(error.cause));

export const deviceUnconfirmed = 'Подтвердите это устройство, чтобы открыть зашифрованную переписку.';

const UNCONFIRMED =
  /SECURITY_BOOTSTRAP_PENDING|SECURITY_TRANSFER_CONFIRMATION_REQUIRED|Trusted device (?:approval|transfer confirmation) required|403: Device is not trusted|^Crypto identity missing$/;

/** A new computer that no trusted device has admitted yet. */
export const isDeviceUnconfirmed = (error: unknown): boolean =>
  error instanceof Error && UNCONFIRMED.test(error.message);

/** The account has taken this device out. What is written on it meanwhile may be somebody else's. */
export const deviceRevoked = 'SECURITY_DEVICE_REVOKED';

export const isGroupChangeRefused = (error: unknown): boolean =>
  error instanceof Error && error.message === groupChangeRefused;

/** With an unsent message, only the text of its failure is stored. */
export const isKeyWaitingText = (text: string | null | undefined): boolean =>
  !!text && KEY_WAITING_TEXTS.includes(text);

/** The direct chat for a first message exists and stores the message, but its protection isn't set up yet. */
export class DirectEnrollmentPending extends Error {
  override readonly name = 'DirectEnrollmentPending';

  constructor(
    readonly chatId: string,
    override readonly cause: unknown,
  ) {
    super(cause instanceof Error ? cause.message : 'Защищённый чат ещё готовится.');
  }
}
