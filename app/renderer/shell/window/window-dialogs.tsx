import type { ComponentType } from 'react';
import { GroupInfoDialog } from '../../chats/group/group-info-dialog';
import { NewChatDialog } from '../../chats/new-chat/new-chat-dialog';
import { UserProfileDialog } from '../../people/user-profile-dialog';
import { AreaBoundary } from '../../ui/area-boundary';
import { useLayer } from '../../ui/layers';
import type { WindowDialog } from './navigation';
import { useNavigation, useNavigationState } from './navigation-context';
import { SettingsWindow } from './settings-window';

/** A meeting has a window of its own, which stays open under the others. */
type DialogKind = Exclude<WindowDialog['kind'], 'meeting'>;

interface WindowDialogProps<Kind extends DialogKind> {
  /** Null while the dialog is closed or hidden. */
  dialog: Extract<WindowDialog, { kind: Kind }> | null;
  onClose: () => void;
}

type Dialogs = { readonly [Kind in DialogKind]: ComponentType<WindowDialogProps<Kind>> };

const dialogs: Dialogs = {
  'new-chat': NewChatDialog,
  group: GroupInfoDialog,
  settings: SettingsWindow,
  profile: UserProfileDialog,
};

export function WindowDialogs() {
  const { closeDialog, showError } = useNavigation();
  const openDialogs = useNavigationState((state) => state.openDialogs);
  // The search for people makes room for the profile of one of them.
  const shown = openDialogs.filter((dialog) => dialog.kind !== 'new-chat' || dialog === openDialogs.at(-1));
  const mount = <Kind extends DialogKind>(kind: Kind) => {
    type Dialog = Extract<WindowDialog, { kind: Kind }>;
    const Content: ComponentType<WindowDialogProps<Kind>> = dialogs[kind];
    const dialog = shown.find((each): each is Dialog => each.kind === kind) ?? null;
    const fail = () => {
      closeDialog(kind);
      showError('Не удалось показать окно. Откройте его ещё раз.');
    };
    return (
      <AreaBoundary place={dialog} onFailure={fail}>
        <Content dialog={dialog} onClose={() => closeDialog(kind)} />
      </AreaBoundary>
    );
  };
  return (
    <>
      {shown.length < openDialogs.length && <HiddenDialog onClose={() => closeDialog('new-chat')} />}
      {mount('new-chat')}
      {mount('group')}
      {mount('settings')}
      {mount('profile')}
    </>
  );
}

/** Keeps the dialog's place under the others, so that "back" leads to it. */
function HiddenDialog({ onClose }: { onClose: () => void }) {
  useLayer(true, { modal: true, close: onClose });
  return null;
}
