/*
 * Shows a checkbox for each role that can be given by hand and sends every tick to the service at
 * once, so there is nothing to save at the end. The roles on offer are loaded here, while the
 * ticks come from a draft seeded with the roles of the member passed in. A toggle runs its request
 * first, then updates the draft, then reports the change to the communities store.
 */
import type { CommunityMember, CommunityRole } from '@nadri/api-client';
import { useCallback } from 'react';
import { useDraft } from '../../core/forms/use-draft';
import { useLoaded } from '../../core/forms/use-loaded';
import { CheckField } from '../../ui/check-field';
import { Dialog, DialogContent, DialogHeader } from '../../ui/dialog';
import { Notice } from '../../ui/notice';
import { LoadingText } from '../../ui/skeleton';
import { RoleText } from '../../ui/tag';
import styles from '../administration/administration.module.css';
import { useSaving } from '../administration/use-saving';
import { useCommunities, useCommunitiesState } from '../communities-context';

interface MemberRolesDialogProps {
  communityId: string;
  member: CommunityMember;
  onClose: () => void;
}

/** Which of the roles the member may get is decided by the service. */
export function MemberRolesDialog({ communityId, member, onClose }: MemberRolesDialogProps) {
  const communities = useCommunities();
  const { api } = communities;
  const updates = useCommunitiesState((state) => state.updates[communityId]);
  // Memoised so that a render alone does not hand useLoaded a new function.
  const load = useCallback(() => api.getRoles(communityId), [api, communityId]);
  const { value, error: loadError, reload } = useLoaded(load, updates);
  // A member who holds roles a and b starts as { a: true, b: true }. Roles that are not held have
  // no entry, so the checkbox compares with true to get a plain boolean.
  const { fields: held, edit } = useDraft<Record<string, boolean>>(
    Object.fromEntries(member.roles.map(({ id }) => [id, true])),
  );
  const { busy, error, run } = useSaving(communityId);

  const toggle = async (role: CommunityRole, assign: boolean) => {
    const isDone = await run(() =>
      assign
        ? api.assignRole(communityId, member.userId, role.id)
        : api.removeRole(communityId, member.userId, role.id),
    );
    // After a refusal the draft stays as it was: the box keeps its earlier state and the error
    // appears below the list.
    if (!isDone) return;
    edit({ [role.id]: assign });
    communities.membersChanged(communityId);
  };
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent forceOverlay>
        <DialogHeader title={`Роли: ${member.displayName}`}>
          Назначьте роли ниже вашей высшей роли.
        </DialogHeader>
        <div className={styles.form}>
          {!value && !loadError && <LoadingText>Загрузка</LoadingText>}
          {loadError && <Notice tone="error" title={loadError} onRetry={reload} />}
          {value?.roles
            .filter(({ isEveryone, managed }) => !isEveryone && !managed)
            .map((role) => (
              <CheckField
                key={role.id}
                checked={held[role.id] === true}
                disabled={busy}
                onChange={(checked) => void toggle(role, checked)}
              >
                {role.color ? <RoleText color={role.color}>{role.name}</RoleText> : role.name}
              </CheckField>
            ))}
          {error && <Notice tone="error" title={error} />}
        </div>
      </DialogContent>
    </Dialog>
  );
}
