/*
 * Serves the routes that list, create, order, edit and delete a community's roles, and give them
 * to members or take them away. Three guards build on each other: managing asks for MANAGE_ROLES,
 * managedRole adds that the role is within reach, and holding adds that the member who is to get
 * or lose it is too. They throw before anything is written, and hand on what they found, so the
 * routes need not look it up again. Writes go through directory.change, which groups the
 * statements that belong together.
 */
import type { FastifyRequest } from 'fastify';
import { Fields } from '../core/fields';
import { badRequest, forbidden, notFound } from '../core/http-error';
import { pathPart } from '../core/http-server';
import type { Service } from '../service';
import type { CommunityDirectory, MemberRequest } from './community-directory';
import { readName } from './community-input';
import type { RoleRow } from './community-tables';
import { presentRole } from './community-views';
import { namesOf, type PermissionMask, readMask } from './permissions';

const NAME_MISSING = 'Role name is required';
const COLOUR = /^#[0-9a-f]{6}$/i;

/** Roles, their order and their holders. Members can't change roles at or above their own highest one. */
export function registerRoleRoutes({ http, database }: Service, directory: CommunityDirectory): void {
  const path = '/communities/:communityId/roles';

  const managing = (request: FastifyRequest) => {
    const member = directory.requireMember(request);
    member.rights.require(member.userId, 'MANAGE_ROLES');
    return member;
  };
  // A role that the community doesn't have answers 404, one that is out of reach 403. Managed
  // roles are open to the owner alone, even when they stand below the member.
  const managedRole = (request: FastifyRequest) => {
    const member = managing(request);
    const role = member.rights.roles.get(pathPart(request, 'roleId'));
    if (!role) throw notFound('Community role not found');
    const isOwner = member.userId === member.rights.ownerId;
    if (!member.rights.isBelow(role, member.userId) || (role.managed && !isOwner)) {
      throw forbidden('This role is out of your reach');
    }
    return { ...member, role };
  };
  /** Members can't give permissions that they don't have themselves. */
  const requireHeld = ({ userId, rights }: MemberRequest, added: PermissionMask) => {
    // An empty mask names nothing, so a role without permissions passes with no further check.
    for (const permission of namesOf(added)) rights.require(userId, permission);
  };

  // Open to every member, not just those who manage roles. It also tells them their own
  // permissions and highest position.
  http.get(path, async (request) => {
    const { userId, rights } = directory.requireMember(request);
    return {
      roles: [...rights.roles.values()].map(presentRole),
      effectivePermissions: namesOf(rights.inCommunity(userId)),
      isOwner: userId === rights.ownerId,
      maxRolePosition: rights.highestPosition(userId),
    };
  });

  http.post(path, async (request) => {
    const member = managing(request);
    const { community } = member;
    const body = new Fields(request.body);
    const role = {
      name: readName(body, NAME_MISSING),
      color: body.optionalText('color', { pattern: COLOUR }) ?? null,
      permissions: body.has('permissions') ? readMask(body, 'permissions') : 0,
      mentionable: body.optionalBoolean('mentionable') ?? false,
      position: 1,
    };
    // Checked before the change begins, so a refusal leaves the positions as they were.
    requireHeld(member, role.permissions);
    // The new role takes position 1, so those from 1 up first make room: roles at 1 and 2 go to 2
    // and 3, while one at 0 stays.
    const id = directory.change(community.id, () => {
      database.run(
        'UPDATE communityRoles SET position = position + 1 WHERE communityId = ? AND position >= 1',
        community.id,
      );
      return directory.addRole(community.id, role);
    });
    // The rights are fetched anew, since the ones checked above date from before the role existed.
    const { roles } = directory.rights(directory.require(community.id));
    return { role: presentRole(roles.get(id) as RoleRow) };
  });

  // The named roles share out the positions they already hold, lowest first, and the others stay
  // where they are. With A at 1 and C at 3, the list [C, A] puts C at 1 and A at 3. As no position
  // from outside the list is used, nothing can be lifted past a role that the member may not
  // touch.
  http.patch(`${path}/reorder`, async (request) => {
    const { userId, community, rights } = managing(request);
    const roleIds = new Fields(request.body).textList('roleIds');
    const moved = roleIds.map((id) => {
      const role = rights.roles.get(id);
      if (!role) throw notFound('Community role not found');
      if (role.isEveryone) throw badRequest('The base role has its place');
      if (!rights.isBelow(role, userId)) throw forbidden('This role is out of your reach');
      return role.position;
    });
    // A role named twice would be given two positions in turn and keep the last, leaving the other
    // one empty.
    if (new Set(roleIds).size !== roleIds.length) throw badRequest('roleIds names a role twice');
    const positions = moved.toSorted((first, second) => first - second);
    directory.change(community.id, () => {
      for (const [index, id] of roleIds.entries()) {
        database.run('UPDATE communityRoles SET position = ? WHERE id = ?', positions[index] ?? 0, id);
      }
    });
    return {};
  });

  http.patch(`${path}/:roleId`, async (request) => {
    const member = managedRole(request);
    const { community, role } = member;
    const body = new Fields(request.body);
    const name = body.has('name') ? readName(body, NAME_MISSING) : role.name;
    // Sending the unchanged name along is fine, so a client can send the whole role back.
    if (role.isEveryone && name !== role.name) throw badRequest('The base role keeps its name');
    const permissions = body.has('permissions') ? readMask(body, 'permissions') : role.permissions;
    // Only added bits are checked: going from 0b011 to 0b110 asks for 0b100. A member can thus
    // edit a role that already holds more than they do, and take permissions from it freely.
    requireHeld(member, permissions & ~role.permissions);
    // Leaving the field out keeps the colour, while a field that yields no text removes it.
    const color = body.has('color') ? (body.optionalText('color', { pattern: COLOUR }) ?? null) : role.color;
    // The comparison binds tighter than ??, so the stored 1 or 0 becomes a boolean before it
    // serves as the fallback.
    const mentionable = body.optionalBoolean('mentionable') ?? role.mentionable === 1;
    directory.change(community.id, () =>
      database.run(
        'UPDATE communityRoles SET name = ?, color = ?, permissions = ?, mentionable = ? WHERE id = ?',
        name,
        color,
        permissions,
        mentionable ? 1 : 0,
        role.id,
      ),
    );
    return {};
  });

  http.delete(`${path}/:roleId`, async (request) => {
    const { community, role } = managedRole(request);
    if (role.isEveryone || role.managed) throw badRequest('This role belongs to the community');
    // Permission rules point at the role through targetId, so they go in the same change and none
    // is left for a role that is gone.
    directory.change(community.id, () => {
      database.run(
        'DELETE FROM permissionRules WHERE communityId = ? AND targetId = ?',
        community.id,
        role.id,
      );
      database.run('DELETE FROM communityRoles WHERE id = ?', role.id);
    });
    return {};
  });

  // Guards both giving and taking a role. The base role is refused, as membership alone gives it.
  // Anyone but the owner must also outrank the holder, not just the role.
  const holding = (request: FastifyRequest) => {
    const member = managedRole(request);
    const { userId, rights, role } = member;
    const holderId = pathPart(request, 'userId');
    if (!rights.isMember(holderId)) throw notFound('Community member not found');
    if (role.isEveryone) throw badRequest('Every member holds the base role');
    if (userId !== rights.ownerId && !rights.outranks(userId, holderId)) {
      throw forbidden('This member is out of your reach');
    }
    return { ...member, holderId };
  };
  // Giving a role that the member already holds changes nothing and still succeeds, so the request
  // can be repeated.
  http.put('/communities/:communityId/members/:userId/roles/:roleId', async (request) => {
    const { community, role, holderId } = holding(request);
    directory.change(community.id, () =>
      database.run(
        'INSERT OR IGNORE INTO communityRoleHolders (communityId, userId, roleId) VALUES (?, ?, ?)',
        community.id,
        holderId,
        role.id,
      ),
    );
    return { success: true };
  });
  // Taking away a role that the member doesn't hold deletes no row and succeeds as well.
  http.delete('/communities/:communityId/members/:userId/roles/:roleId', async (request) => {
    const { community, role, holderId } = holding(request);
    directory.change(community.id, () =>
      database.run(
        'DELETE FROM communityRoleHolders WHERE communityId = ? AND userId = ? AND roleId = ?',
        community.id,
        holderId,
        role.id,
      ),
    );
    return { success: true };
  });
}
