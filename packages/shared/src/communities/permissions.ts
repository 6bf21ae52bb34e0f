/** In the order in which roles list them. Stored masks depend on it, so new ones must be added at the end. */
export const COMMUNITY_PERMISSIONS = [
  'MANAGE_COMMUNITY',
  'MANAGE_CHANNELS',
  'MANAGE_ROLES',
  'MANAGE_MEMBERS',
  'CREATE_INVITES',
  'VIEW_CHANNEL',
  'SEND_MESSAGES',
  'MANAGE_MESSAGES',
  'CONNECT_VOICE',
  'SPEAK',
  'STREAM_VIDEO',
  'SHARE_SCREEN',
  'MUTE_MEMBERS',
  'MOVE_MEMBERS',
] as const;

export type CommunityPermission = (typeof COMMUNITY_PERMISSIONS)[number];
