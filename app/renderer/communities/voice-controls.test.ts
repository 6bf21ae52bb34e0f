/*
 * Checks the tooltip and the disabled flag that joinButtonState derives for the channel "room",
 * with one table row for each situation. Every row gives the user's status, the channel they are
 * connected to, their rights in "room" and whether a switch is under way.
 */
import { expect, test } from 'vitest';
import { joinButtonState, type VoicePlaceState } from './voice-controls';

const ALL = ['VIEW_CHANNEL', 'CONNECT_VOICE'];

// The row "not to be seen" also sets isSwitching, so it fixes the order of reasons: a missing
// right is named before a pending switch.
test.each<[string, VoicePlaceState['status'], string | null, string[], boolean, string, boolean]>([
  ['free to join', 'idle', null, ALL, false, 'Подключиться к каналу', false],
  ['in the channel', 'connected', 'room', ALL, false, 'Отключиться от канала', false],
  ['in it without rights', 'reconnecting', 'room', [], false, 'Отключиться от канала', false],
  ['leaving', 'connected', 'room', ALL, true, 'Отключение от канала выполняется', true],
  ['not to be seen', 'idle', null, ['CONNECT_VOICE'], true, 'Нет права просматривать канал', true],
  [
    'not to be joined',
    'idle',
    null,
    ['VIEW_CHANNEL'],
    false,
    'Нет права подключаться к голосовому каналу',
    true,
  ],
  [
    'joining another one',
    'connecting',
    'other',
    ALL,
    false,
    'Подключение к голосовому каналу выполняется',
    true,
  ],
  [
    'losing another one',
    'reconnecting',
    'other',
    ALL,
    false,
    'Дождитесь восстановления голосового подключения',
    true,
  ],
])('the button of a channel: %s', (_, status, channelId, rights, isSwitching, tooltip, isDisabled) => {
  const place = { status, connection: channelId ? { channelId } : null };
  const channel = { id: 'room', effectivePermissions: rights };
  // toMatchObject ignores other fields, so label and isConnected are not checked here.
  expect(joinButtonState(channel, place, isSwitching)).toMatchObject({ tooltip, isDisabled });
});
