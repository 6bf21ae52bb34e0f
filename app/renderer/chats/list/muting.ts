import type { Chat } from '@nadri/api-client';
import { serverNow } from '../../core/server-clock';

/** The first one is preselected. */
export const muteDurationOptions = [
  { hours: 2, label: '2 часа' },
  { hours: 4, label: '4 часа' },
  { hours: 8, label: '8 часов' },
  { hours: 12, label: '12 часов' },
  { hours: 24, label: '1 день' },
  { hours: 72, label: '3 дня' },
  { hours: 168, label: '7 дней' },
] as const;

/** By the service's clock. A set end of the mute decides alone: `muted` may be older than it. */
export function isChatMuted(
  chat: Partial<Pick<Chat, 'muted' | 'mutedUntil' | 'muteIndefinitely'>>,
  now = serverNow(),
): boolean {
  if (chat.muteIndefinitely) return true;
  if (chat.mutedUntil) return Date.parse(chat.mutedUntil) > now;
  return chat.muted === true;
}
