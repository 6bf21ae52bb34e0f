/*
 * Puts the community's member list into a dialog. The list calls the same onClose before it opens
 * a profile, so the dialog is asked to close first and does not stay over the profile.
 */
import { Dialog, DialogContent, DialogHeader } from '../../ui/dialog';
import type { CommunityDialogProps } from '../community-dialog';
import { CommunityMembersList } from './members-list';

export function MembersDialog({ community, onClose }: CommunityDialogProps<'members'>) {
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent mobilePresentation="full-height">
        <DialogHeader title="Участники сообщества">
          Участники и их роли. Время последнего входа зависит от настроек приватности.
        </DialogHeader>
        <CommunityMembersList communityId={community.id} onOpenProfile={onClose} />
      </DialogContent>
    </Dialog>
  );
}
