/** Exact error messages of the service, its client and the page's voice and capture code, with what the user reads. */
const SERVER_ERROR_TEXTS: Record<string, string> = {
  'Avatar must be a genuine JPEG, PNG, WebP or GIF image':
    'Выберите настоящее изображение JPEG, PNG, WebP или GIF.',
  'Avatar must be a JPEG, PNG, WebP or GIF image': 'Выберите изображение JPEG, PNG, WebP или GIF.',
  'Avatar file is empty or exceeds 15 MB': 'Файл аватара пустой или превышает 15 МБ.',
  'Avatar dimensions are not allowed': 'Размеры изображения не подходят для аватара.',
  'Animated avatar contains too many frames': 'В анимированном аватаре слишком много кадров.',
  'Avatar image could not be processed': 'Не удалось обработать изображение аватара.',
  'Avatar file is required': 'Выберите файл аватара.',
  'Avatar not found': 'Аватар не найден.',
  'Community name is required': 'Введите название сообщества.',
  'Community not found': 'Сообщество не найдено или больше недоступно.',
  'Community category not found': 'Категория не найдена или больше недоступна.',
  'Community channel not found': 'Канал не найден или больше недоступен.',
  'Community role not found': 'Роль не найдена или больше недоступна.',
  'Community member not found': 'Участник не найден или больше недоступен.',
  'Community invite not found': 'Приглашение не найдено или больше недоступно.',
  'Community invite was revoked': 'Приглашение отозвано.',
  'Community invite expired': 'Срок действия приглашения истёк.',
  'Community invite has no uses left': 'Лимит использований приглашения исчерпан.',
  'Unable to join this community': 'Не удалось присоединиться к сообществу.',
  'The community owner cannot leave': 'Владелец не может покинуть сообщество.',
  'A custom community name is required': 'Введите собственное имя для сообщества.',
  'Channel name is required': 'Введите название канала.',
  'Role name is required': 'Введите название роли.',
  'The response has another form': 'Неверный формат ответа сервера',
  'File is required': 'Выберите файл.',
  'Invalid file name': 'Имя файла недопустимо.',
  'Attachment file is unavailable': 'Файл вложения больше недоступен.',
  'Message not found': 'Сообщение не найдено или больше недоступно.',
  'Chat not found': 'Чат не найден или больше недоступен.',
  'User not found': 'Пользователь не найден.',
  'This user accepts messages from contacts only':
    'Этот пользователь принимает сообщения только от контактов.',
  'This user does not accept group invitations': 'Пользователь запретил добавлять его в группы.',
  'Voice presence was not established': 'Не удалось подключиться к голосовому каналу.',
  'Microphone audio track is missing': 'Не удалось получить звук с микрофона.',
  'Нет разрешения STREAM_VIDEO': 'У вас нет разрешения на включение камеры.',
  'Нет разрешения SHARE_SCREEN': 'У вас нет разрешения на демонстрацию экрана.',
};

/** Complete the sentence "У вас нет разрешения на …". */
const PERMISSION_PHRASES: Record<string, string> = {
  VIEW_CHANNEL: 'просмотр канала',
  SEND_MESSAGES: 'отправку сообщений',
  ATTACH_FILES: 'отправку файлов',
  CONNECT_VOICE: 'подключение к голосовому каналу',
  SPEAK: 'использование микрофона',
  STREAM_VIDEO: 'включение камеры',
  SHARE_SCREEN: 'демонстрацию экрана',
  MANAGE_CHANNELS: 'управление каналами',
  MANAGE_ROLES: 'управление ролями',
  MANAGE_MEMBERS: 'управление участниками',
  CREATE_INVITES: 'создание приглашений',
};

/**
 * Also the answer for a missing permission that has no phrase in the table above.
 */
export const NO_RIGHTS_TEXT = 'У вас недостаточно прав для этого действия.';

/** The user's text for a known error message, whatever raised it. */
export function translateServerError(message: string): string | undefined {
  // The own-property check matters because a message such as "constructor" would otherwise find a
  // member inherited from Object.prototype. Exact texts come first, so they win over the broader
  // patterns below.
  if (Object.hasOwn(SERVER_ERROR_TEXTS, message)) return SERVER_ERROR_TEXTS[message];

  // The anchors demand that the whole message has this form, with a name of capitals and
  // underscores only. Anything else falls through to the looser patterns.
  const permission = /^Missing permission: ([A-Z_]+)$/.exec(message)?.[1];
  if (permission) {
    // For "Missing permission: SPEAK" the phrase is "использование микрофона", which completes the
    // sentence below. A name outside the table gives false here and so the general text, which
    // means a new permission still gets a readable answer before its phrase is added.
    const phrase = Object.hasOwn(PERMISSION_PHRASES, permission) && PERMISSION_PHRASES[permission];
    return phrase ? `У вас нет разрешения на ${phrase}.` : NO_RIGHTS_TEXT;
  }
  if (/must not exceed \d+ characters/i.test(message)) {
    // The limit is the first run of digits in the message: "Channel name must not exceed 64
    // characters" yields 64. The test above has already found a digit, so the match can't be null
    // here.
    return `Название слишком длинное. Максимум — ${/\d+/.exec(message)?.[0]} символов.`;
  }
  // Accepts both the singular and the plural, and [\s\S]* lets the list of types between the two
  // halves span several lines, which a dot would not.
  if (/attachments? of type[\s\S]*are not allowed/i.test(message)) {
    return 'Вложения этого типа нельзя отправлять в данный канал.';
  }
  // Has to stay ahead of the connection check: a refusal to publish that also mentions a socket or
  // the network would otherwise be shown as a lost connection.
  if (/insufficient permissions|not allowed to publish/i.test(message)) {
    return 'Не удалось передать звук или видео: недостаточно прав.';
  }
  // These are bare substrings in any letter case, so "Failed to fetch", "WebSocket closed" and
  // "ECONNREFUSED" all match. Being the widest pattern, it comes last; a new, narrower rule
  // belongs above it.
  if (/network|fetch|socket|econn|offline|not connected/i.test(message)) {
    return 'Нет соединения с сервером. Проверьте интернет и попробуйте ещё раз.';
  }
  // Undefined marks a message that no rule knows, so the caller can tell it from a translated one
  // and choose its own text.
  return undefined;
}
