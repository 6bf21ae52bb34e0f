/*
 * Keeps permissions as one number, so that sets can be joined, compared and stored with bit
 * operations: the index of a name in COMMUNITY_PERMISSIONS is its bit, so changing that order
 * changes what stored masks mean.
 */
import { COMMUNITY_PERMISSIONS, type CommunityPermission } from '@nadri/shared/communities/permissions';
import type { Fields } from '../core/fields';
import { badRequest } from '../core/http-error';

/** A set of permissions, one bit for each in their fixed order. */
export type PermissionMask = number;

export const NO_PERMISSIONS: PermissionMask = 0;
/**
 * Sets the lowest bit for each permission: with three of them, 2 ** 3 - 1 = 7, or 0b111.
 */
export const ALL_PERMISSIONS: PermissionMask = 2 ** COMMUNITY_PERMISSIONS.length - 1;

/**
 * Expects known names. An unknown one has index -1, and 1 << -1 sets bit 31, so readMask checks
 * names before it comes here.
 */
export function maskOf(...permissions: readonly CommunityPermission[]): PermissionMask {
  return permissions.reduce((mask, name) => mask | (1 << COMMUNITY_PERMISSIONS.indexOf(name)), 0);
}

export function namesOf(mask: PermissionMask): CommunityPermission[] {
  return COMMUNITY_PERMISSIONS.filter((name) => mask & maskOf(name));
}

export function readMask(body: Fields, name: string): PermissionMask {
  const names = body.textList(name, COMMUNITY_PERMISSIONS.length) as CommunityPermission[];
  if (!names.every((one) => COMMUNITY_PERMISSIONS.includes(one))) {
    throw badRequest(`${name} holds an unknown permission`);
  }
  return maskOf(...names);
}

/** What every new member may do until the owner decides otherwise. */
export const DEFAULT_PERMISSIONS = maskOf(
  'VIEW_CHANNEL',
  'SEND_MESSAGES',
  'CREATE_INVITES',
  'CONNECT_VOICE',
  'SPEAK',
  'STREAM_VIDEO',
  'SHARE_SCREEN',
);
