import type { ComponentType } from 'react';
import type { ChatPaneFeatures } from '../chats/pane/chat-pane';
import type { WindowDialog } from './navigation';
import { useNavigation, useNavigationState } from './navigation-context';

type DialogKind = WindowDialog['kind'];

interface WindowDialogProps<Kind extends DialogKind> {
  /** Null while the dialog is closed or waits under another one. */
  dialog: Extract<WindowDialog, { kind: Kind }> | null;
  onClose: () => void;
}

/** What other folders give to the window. Whatever is missing has no controls either. */
export interface WorkspaceFeatures {
  /** The button for a new chat, group or meeting. */
  readonly CreateMenu?: ComponentType<{
    onCreate: (mode: 'direct' | 'group') => void;
    onMeeting?: (() => void) | undefined;
  }>;
  readonly chatPane?: ChatPaneFeatures;
  /** In place of the chat list and of the chat while the community workspace is shown. */
  readonly CommunitySidebar?: ComponentType<{ query: string }>;
  readonly CommunityPane?: ComponentType;
  readonly dialogs: { readonly [Kind in DialogKind]?: ComponentType<WindowDialogProps<Kind>> };
}

export function WindowDialogs({ dialogs }: { dialogs: WorkspaceFeatures['dialogs'] }) {
  const { closeDialog } = useNavigation();
  const top = useNavigationState(({ openDialogs }) => openDialogs.at(-1));
  const mount = <Kind extends DialogKind>(kind: Kind) => {
    const Content = dialogs[kind] as ComponentType<WindowDialogProps<Kind>> | undefined;
    const dialog = top?.kind === kind ? (top as Extract<WindowDialog, { kind: Kind }>) : null;
    return Content && <Content dialog={dialog} onClose={() => closeDialog(kind)} />;
  };
  return (
    <>
      {mount('new-chat')}
      {mount('group')}
      {mount('meeting')}
      {mount('settings')}
      {mount('profile')}
    </>
  );
}
