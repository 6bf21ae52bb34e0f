/*
 * Describes each dialog as an object whose kind decides what else it carries, and hands the
 * function that opens one down the React tree. A component gets that function from the hook and
 * calls it with such an object.
 */
import type { Community, CommunityCategory, CommunityChannel } from '@nadri/api-client';
import { createContext, useContext } from 'react';

/** What lies over the workspace. All but the first one belong to the open community and close with it. */
export type CommunityDialog =
  | { readonly kind: 'create-community' }
  | { readonly kind: 'members' }
  | { readonly kind: 'settings' }
  | { readonly kind: 'profile' }
  | { readonly kind: 'notifications'; readonly channel?: CommunityChannel }
  | { readonly kind: 'leave' }
  | { readonly kind: 'invite'; readonly channel?: CommunityChannel }
  | { readonly kind: 'category'; readonly category?: CommunityCategory }
  | { readonly kind: 'delete-category'; readonly category: CommunityCategory }
  | { readonly kind: 'new-channel'; readonly type: 'text' | 'voice'; readonly categoryId: string | null }
  | { readonly kind: 'rename-channel'; readonly channel: CommunityChannel }
  | { readonly kind: 'channel-settings'; readonly channel: CommunityChannel }
  | { readonly kind: 'voice-channel'; readonly channel: CommunityChannel }
  | { readonly kind: 'delete-channel'; readonly channel: CommunityChannel };

/** What every dialog of the open community gets. */
export interface CommunityDialogProps<Kind extends CommunityDialog['kind']> {
  community: Community;
  /**
   * Narrowed to the one kind: for 'delete-category' the category is required, for 'category' it
   * may be missing.
   */
  dialog: Extract<CommunityDialog, { kind: Kind }>;
  onClose: () => void;
}

/**
 * Null means that no provider is above, which the hook turns into an error.
 */
export const OpenDialogContext = createContext<((dialog: CommunityDialog) => void) | null>(null);

export function useOpenDialog(): (dialog: CommunityDialog) => void {
  const open = useContext(OpenDialogContext);
  // Fails at the first render rather than at a later click.
  if (!open) throw new Error('This element belongs inside the community sidebar');
  return open;
}
