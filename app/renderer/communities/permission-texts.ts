/*
 * Holds the Russian texts of permissions and sorts permissions into titled groups for ruling one
 * channel or category. The label tables are keyed by permission, and their Record type makes a
 * missing label a type error. The grouping depends on the channel kind alone, and a last function
 * turns the origin of a permission into a line of text.
 */
import type { CommunityPermission, EffectivePermissionDetail } from '@nadri/api-client';

export const communityPermissionLabels: Readonly<Record<CommunityPermission, string>> = {
  MANAGE_COMMUNITY: 'Управлять сообществом',
  MANAGE_CHANNELS: 'Управлять каналами',
  MANAGE_ROLES: 'Управлять ролями',
  MANAGE_MEMBERS: 'Управлять участниками',
  CREATE_INVITES: 'Создавать приглашения',
  VIEW_CHANNEL: 'Просматривать каналы',
  SEND_MESSAGES: 'Отправлять сообщения',
  MANAGE_MESSAGES: 'Управлять сообщениями',
  CONNECT_VOICE: 'Подключаться к голосовым каналам',
  SPEAK: 'Говорить',
  STREAM_VIDEO: 'Включать камеру',
  SHARE_SCREEN: 'Демонстрировать экран',
  MUTE_MEMBERS: 'Отключать микрофон участникам',
  MOVE_MEMBERS: 'Перемещать участников',
};

/** Where a right is about one channel. */
export const channelPermissionLabels: typeof communityPermissionLabels = {
  ...communityPermissionLabels,
  VIEW_CHANNEL: 'Просматривать канал',
  CONNECT_VOICE: 'Подключаться к голосовому каналу',
};

interface PermissionGroup {
  readonly title: string;
  readonly permissions: readonly CommunityPermission[];
}

/** What can be ruled for a channel of this kind; for a category, everything its channels may need. */
export function overridePermissionGroups(type: 'text' | 'voice' | 'category'): PermissionGroup[] {
  // A category counts as both kinds: 'text' gives three groups, with MANAGE_MESSAGES alone under
  // moderation, while 'category' gives four, with all three moderation rights.
  const hasText = type !== 'voice';
  const hasVoice = type !== 'text';
  return [
    {
      title: 'Общие',
      permissions: [
        'VIEW_CHANNEL',
        'CREATE_INVITES',
        'MANAGE_CHANNELS',
        'MANAGE_COMMUNITY',
        'MANAGE_ROLES',
        'MANAGE_MEMBERS',
      ],
    },
    ...(hasText ? [{ title: 'Текстовый канал', permissions: ['SEND_MESSAGES'] as const }] : []),
    ...(hasVoice
      ? [
          {
            title: 'Голосовой канал',
            permissions: ['CONNECT_VOICE', 'SPEAK', 'STREAM_VIDEO', 'SHARE_SCREEN'] as const,
          },
        ]
      : []),
    {
      title: 'Модерация',
      permissions: [
        ...(hasText ? (['MANAGE_MESSAGES'] as const) : []),
        ...(hasVoice ? (['MUTE_MEMBERS', 'MOVE_MEMBERS'] as const) : []),
      ],
    },
  ];
}

/**
 * Replaced one after another, each at its first occurrence alone: 'category:roles:allow' becomes
 * 'Категория · роли · разрешено'. The patterns include the colons, so the separators go with the
 * words.
 */
const sourceWords = [
  ['category:', 'Категория · '],
  ['channel:', 'Канал · '],
  [':allow', ' · разрешено'],
  [':deny', ' · запрещено'],
  ['roles', 'роли'],
  ['member', 'участник'],
] as const;

/** Where the user's own right comes from. */
export function permissionSourceLabel(detail: EffectivePermissionDetail | undefined): string {
  if (!detail) return 'Базовые роли и наследование';
  const { overriddenBy, inheritedFrom } = detail;
  // An override outranks what is inherited, so inheritedFrom is looked at only without one.
  if (overriddenBy) return sourceWords.reduce((text, [from, to]) => text.replace(from, to), overriddenBy);
  // An owner who is also an administrator is shown as the owner.
  if (inheritedFrom.includes('community-owner')) return 'Владелец сообщества';
  if (inheritedFrom.includes('system-administrator')) return 'Системная роль Администратор';
  return inheritedFrom.length > 0 ? 'Базовые роли сообщества' : 'Не разрешено базовыми ролями';
}
