/*
 * Shows a group's picture, title, invitation link and participants, and offers the changes that
 * the user's role permits. `GroupInfo` loads the details and hands its parts one `changes` object,
 * whose `run` makes a service call, refreshes the chat list and reloads the group. Nothing is
 * patched locally, so the parts render what was loaded last. Failures of these changes share one
 * notice at the top. Leaving and handing over ownership take paths of their own: the first may
 * outlast the view, the second needs a confirmation.
 */
import type { ChatDetails, ChatParticipant } from '@nadri/api-client';
import { Ellipsis, LogOut } from 'lucide-react';
import { useDeferredValue, useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useSignedIn } from '../../core/account-context';
import { useAction } from '../../core/forms/use-action';
import { useIsLeft } from '../../core/forms/use-is-left';
import { absoluteApiUrl } from '../../core/service-url';
import { GroupRoleBadge } from '../../messages/group-role-badge';
import { usePeople } from '../../people/people-context';
import { useUserSearch } from '../../people/user-search';
import { UserSearchForm } from '../../people/user-search-form';
import { ConfirmDialog } from '../../ui/alert-dialog';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogHeader } from '../../ui/dialog';
import { Field } from '../../ui/field';
import { AVATAR_TYPES, FileChooser } from '../../ui/file-chooser';
import { Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from '../../ui/menu';
import { Notice } from '../../ui/notice';
import { PersonRow } from '../../ui/person-row';
import { LoadingText } from '../../ui/skeleton';
import { ChatAvatar } from '../chat-avatar';
import { useChats } from '../chats';
import {
  canChangeGroupAdmins,
  canEditGroupInfo,
  canManageGroupMembers,
  canRemoveGroupParticipant,
} from '../group-roles';
import styles from './group-info-dialog.module.css';
import { GroupInviteLinkSection } from './group-invite-link-section';
import { useGroupDetails } from './use-group-details';

/**
 * Rows in the first render of `Participants`: of 200 members 30 appear at once, the other 170 with
 * the deferred render. The number in the heading is the full one from the start.
 */
const ROWS_AT_FIRST = 30;

interface GroupInfoDialogProps {
  /** Null while it is closed. */
  dialog: { readonly chatId: string } | null;
  /**
   * Called on dismissal, and after leaving has succeeded while the same group is still shown. The
   * dialog does not close itself: `open` follows `dialog`.
   */
  onClose: () => void;
}

export function GroupInfoDialog({ dialog, onClose }: GroupInfoDialogProps) {
  // The content stays until the dialog has faded.
  const [chatId, setChatId] = useState(dialog?.chatId);
  // Setting state during rendering makes React render again before anything is painted, so the
  // previous group never flashes up under a new id. While `dialog` is null the last id stays. The
  // key on `GroupInfo` then remounts the content, which drops the drafts, errors and hints of the
  // group before.
  if (dialog && dialog.chatId !== chatId) setChatId(dialog.chatId);
  return (
    <Dialog open={dialog !== null} onOpenChange={onClose}>
      <DialogContent mobilePresentation="form">
        <DialogHeader title="Информация о группе">Название, аватар, участники и роли.</DialogHeader>
        {chatId && <GroupInfo key={chatId} chatId={chatId} onClose={onClose} />}
      </DialogContent>
    </Dialog>
  );
}

/** Carries out one change at a time, then shows what the service made of it. */
interface Changes {
  /**
   * True while a change or the leaving is under way; the parts disable their buttons by it.
   */
  readonly isBusy: boolean;
  /** Returns whether it worked; a failure is shown under the title. */
  run(failureTitle: string, change: () => Promise<unknown>): Promise<boolean>;
}

/**
 * Mounted anew for each chat id, so all state here belongs to one group. Changes and leaving share
 * a single `useAction`, which is why one title and one error are enough.
 */
function GroupInfo({ chatId, onClose }: { chatId: string; onClose: () => void }) {
  const { list, leaveGroup, conversation } = useChats();
  const { group, error: loadError, reload } = useGroupDetails(chatId);
  const { busy: isBusy, error, run, clearError } = useAction();
  // The action's error holds the reason alone. The title is set before each run, so that a failure
  // is shown under the name of what was tried.
  const [failureTitle, setFailureTitle] = useState('');
  // Remembers that an owner clicked on leaving. Whether the hint is shown depends on the loaded
  // role too.
  const [isOwnerLeaving, setOwnerLeaving] = useState(false);
  // Text that `leaveGroup` reports while it waits; null takes it away.
  const [waitingFor, setWaitingFor] = useState<string | null>(null);
  // Asked after an await, when this content may have gone from the screen in the meantime.
  const isLeft = useIsLeft();

  // The list is refreshed on the side, as nothing here depends on it. The reload is awaited, so a
  // change counts as finished only when the new details have been asked for and dealt with.
  const show = async () => {
    void list.refresh();
    await reload();
  };
  const changes: Changes = {
    isBusy,
    // Withdraws the owner's hint first, as it would otherwise hide the error of this change. If
    // `change` rejects, `show` is skipped and the details stay as they were.
    run(title, change) {
      setFailureTitle(title);
      setOwnerLeaving(false);
      return run(async () => {
        await change();
        await show();
      });
    },
  };
  // Stops an owner at the hint without asking the service. For others it waits for `leaveGroup`,
  // which can take a while or reject with a warning; a second click then tries again. The user may
  // close the dialog or move to another group meanwhile, so each step after the wait checks what
  // is still on the screen.
  const leave = async () => {
    const title = 'Не удалось выйти из группы';
    setFailureTitle(title);
    const isOwner = group?.currentUserRole === 'owner';
    setOwnerLeaving(isOwner);
    const tryToLeave = () =>
      leaveGroup(chatId, setWaitingFor).catch((error) => {
        // Whoever has closed the dialog believes to be out.
        if (isLeft()) conversation(chatId).showActionError(title, error);
        // Thrown again so that `run` reports the failure and returns false, which keeps the dialog
        // open.
        throw error;
      });
    if (isOwner || !(await run(tryToLeave))) return;
    // Another group's information may be shown by now.
    if (!isLeft()) onClose();
    // Stands outside the condition: the group has been left whether or not its dialog is still
    // there.
    void list.refresh();
  };

  // Tied to the current role, so the hint goes by itself after a handover: `isOwnerLeaving` is
  // still true then, but the reloaded role is 'admin'.
  const mustHandOver = isOwnerLeaving && group?.currentUserRole === 'owner';
  const reason = mustHandOver ? 'Сначала передайте владение другому участнику.' : error;
  // One notice at a time. The owner's hint goes before an action's error, and both go before a
  // loading error, which is the only one that offers a retry.
  const failure = reason ? (
    <Notice
      tone="error"
      title={failureTitle}
      onClose={() => {
        // The reason shown may come from either source, so closing the notice clears both.
        setOwnerLeaving(false);
        clearError();
      }}
    >
      {reason}
    </Notice>
  ) : (
    loadError && (
      <Notice tone="error" title="Не удалось загрузить группу" onRetry={() => void reload()}>
        {loadError}
      </Notice>
    )
  );
  // Without details the failure takes the place of the whole content; with them it sits above, and
  // the rest stays usable.
  if (!group) return failure || <LoadingText>Загрузка группы</LoadingText>;
  // For a plain member the link section and the user search are not mounted at all.
  const isManager = canManageGroupMembers(group.currentUserRole);
  return (
    <div className={styles.content}>
      {failure && <div className={styles.failure}>{failure}</div>}
      <GroupIdentity group={group} changes={changes} />
      {isManager && <GroupInviteLinkSection chatId={chatId} />}
      <Participants group={group} changes={changes} onTransferred={show} />
      {isManager && <AddParticipants group={group} changes={changes} />}
      <Button look="danger" className={styles.leave} disabled={isBusy} onClick={leave}>
        <LogOut size={18} aria-hidden="true" />
        Выйти из группы
      </Button>
      {waitingFor && <p role="status">{waitingFor}</p>}
    </div>
  );
}

interface PartProps {
  group: ChatDetails;
  changes: Changes;
}

/**
 * Shows picture and title as they are to those who may not edit. For the others it is a form: a
 * new title waits for submitting, while avatar changes are sent as soon as they are chosen.
 */
function GroupIdentity({ group, changes: { isBusy, run } }: PartProps) {
  const { chatsApi } = useSignedIn().services;
  /** Null as long as the user has not touched it. */
  const [title, setTitle] = useState<string | null>(null);
  const chooser = useRef<HTMLInputElement>(null);
  // The hooks have to stay above this return. A role can change while the dialog is open, and
  // React needs the same hooks in each render.
  if (!canEditGroupInfo(group.currentUserRole)) {
    return (
      <div className={styles.identity}>
        <ChatAvatar chat={group} />
        <h3>
          <bdi>{group.title}</bdi>
        </h3>
      </div>
    );
  }

  // An untouched title gives undefined and mere spaces give an empty string; neither counts as a
  // change. With the title 'Дом', typing ' Дом ' is none either, as the trimmed text is compared
  // and sent.
  const name = title?.trim();
  const isChanged = !!name && name !== group.title;
  const rename = async () => {
    if (isBusy || !isChanged) return;
    // `title` stays the text as it was on submitting. If 'Дача' is saved and the field still says
    // so, the draft becomes null and the field follows the group again; if it says 'Дача 2' by
    // then, the draft is kept. It is also kept after a failure.
    const isRenamed = await run('Не удалось изменить название', () => chatsApi.updateGroup(group.id, name));
    // What was typed since is another change.
    if (isRenamed) setTitle((current) => (current === title ? null : current));
  };
  return (
    <form
      className={styles.identity}
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void rename();
      }}
    >
      <ChatAvatar chat={group} />
      <div className={styles.fields}>
        <div className={styles.title}>
          <Field
            label="Название"
            required
            maxLength={100}
            value={title ?? group.title}
            onChange={(event) => setTitle(event.target.value)}
          />
          <Button type="submit" look="primary" disabled={isBusy || !isChanged}>
            Сохранить
          </Button>
        </div>
        <div className={styles.buttons}>
          <Button small disabled={isBusy} onClick={() => chooser.current?.click()}>
            Изменить аватар
          </Button>
          {group.avatarUrl && (
            <Button
              small
              look="quiet"
              disabled={isBusy}
              onClick={() => run('Не удалось удалить аватар', () => chatsApi.removeGroupAvatar(group.id))}
            >
              Удалить аватар
            </Button>
          )}
        </div>
      </div>
      <FileChooser
        ref={chooser}
        accept={AVATAR_TYPES}
        onChoose={([file]) =>
          void run('Не удалось изменить аватар', () => chatsApi.uploadGroupAvatar(group.id, file))
        }
      />
    </form>
  );
}

/**
 * Lists the members with their roles and menus. The handover runs through `ConfirmDialog` instead
 * of `changes.run`, so it needs `onTransferred` to refresh the list and reload the group
 * afterwards.
 */
function Participants({ group, changes, onTransferred }: PartProps & { onTransferred: () => Promise<void> }) {
  const { chatsApi } = useSignedIn().services;
  const people = usePeople();
  const online = useStore(people.state, ({ onlineUserIds }) => onlineUserIds);
  // A string, because each reload brings a new array. 'a,b' equals 'a,b', so a new role or title
  // does not repeat the request below, while a newcomer or a removal does.
  const memberIds = group.participants.map(({ userId }) => userId).join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: for each change of the members
  useEffect(() => void people.refresh(), [people, memberIds]);
  const names = group.participants.map(({ displayName }) => displayName);
  // First and last position differ only if a name occurs more than once: in ['Сергей', 'Игорь',
  // 'Сергей'] they are 0 and 2 for 'Сергей', but 1 and 1 for 'Игорь'. It looks through all
  // members, so a namesake beyond the first rows counts too.
  const hasNamesake = (name: string) => names.indexOf(name) !== names.lastIndexOf(name);
  // Kept apart from `isAsking` and not reset on closing, so the question still has its name while
  // it disappears.
  const [heir, setHeir] = useState<ChatParticipant | null>(null);
  const [isAsking, setAsking] = useState(false);
  // What fits the window is there at once; hundreds of others follow when the page has time.
  const isWhole = useDeferredValue(true, false);
  const shown = isWhole ? group.participants : group.participants.slice(0, ROWS_AT_FIRST);
  return (
    <section>
      <h3>Участники ({group.participants.length})</h3>
      <ul aria-label="Участники">
        {shown.map((participant) => (
          <li key={participant.userId}>
            <PersonRow
              userId={participant.userId}
              name={participant.displayName}
              detail={
                participant.username && hasNamesake(participant.displayName) && `@${participant.username}`
              }
              avatarUrl={absoluteApiUrl(participant.avatarUrl)}
              online={online.has(participant.userId)}
            >
              <GroupRoleBadge role={participant.role} />
              <ParticipantMenu
                group={group}
                participant={participant}
                changes={changes}
                onTransfer={() => {
                  setHeir(participant);
                  setAsking(true);
                }}
              />
            </PersonRow>
          </li>
        ))}
      </ul>
      <ConfirmDialog
        open={isAsking}
        title="Передать владение группой?"
        confirmLabel="Передать владение"
        onConfirm={async () => {
          // Null only until somebody is chosen for the first time.
          if (!heir) return;
          // A refusal rejects here, so the reload is skipped and the rejection is passed on to
          // `ConfirmDialog`.
          await chatsApi.transferGroupOwnership(group.id, heir.userId);
          await onTransferred();
        }}
        onClose={() => setAsking(false)}
      >
        {heir?.displayName} станет владельцем, а вы — администратором. После передачи вы сможете выйти из
        группы.
      </ConfirmDialog>
    </section>
  );
}

interface ParticipantMenuProps extends PartProps {
  participant: ChatParticipant;
  /**
   * Only opens the question; ownership changes after the confirmation.
   */
  onTransfer: () => void;
}

/**
 * What it offers follows from both roles. An owner can change and remove anyone but the owner; an
 * admin can just remove plain members. For an admin looking at another admin, or a plain member
 * looking at anybody, both checks fail and there is no button.
 */
function ParticipantMenu({ group, participant, changes: { isBusy, run }, onTransfer }: ParticipantMenuProps) {
  const { chatsApi } = useSignedIn().services;
  const { userId, displayName, role } = participant;
  const canChange = canChangeGroupAdmins(group.currentUserRole, role);
  const canRemove = canRemoveGroupParticipant(group.currentUserRole, role);
  if (!canChange && !canRemove) return null;
  // Matters only where `canChange` holds, which rules out the owner's row, so this never takes
  // ownership away.
  const otherRole = role === 'admin' ? 'member' : 'admin';
  return (
    <Menu>
      <MenuTrigger
        disabled={isBusy}
        render={<Button look="icon" aria-label={`Действия с участником ${displayName}`} />}
      >
        <Ellipsis size={18} aria-hidden="true" />
      </MenuTrigger>
      <MenuContent align="end">
        {canChange && (
          <>
            <MenuItem
              onClick={() =>
                run('Не удалось изменить роль', () =>
                  chatsApi.updateParticipantRole(group.id, userId, otherRole),
                )
              }
            >
              {role === 'admin' ? 'Снять администратора' : 'Назначить администратором'}
            </MenuItem>
            <MenuItem onClick={onTransfer}>Передать владение</MenuItem>
          </>
        )}
        {canChange && canRemove && <MenuSeparator />}
        {canRemove && (
          <MenuItem
            danger
            onClick={() =>
              run('Не удалось удалить участника', () => chatsApi.removeParticipant(group.id, userId))
            }
          >
            Удалить из группы
          </MenuItem>
        )}
      </MenuContent>
    </Menu>
  );
}

/**
 * Searches for users and adds them as plain members; making one an admin is a second step in the
 * participant's menu.
 */
function AddParticipants({ group, changes: { isBusy, run } }: PartProps) {
  const { chatsApi } = useSignedIn().services;
  const search = useUserSearch();
  // Built from the loaded group in each render, so whoever was just added drops out of the results
  // after the reload, without another search.
  const members = new Set(group.participants.map(({ userId }) => userId));
  // Undefined as long as there is no result, and then no message appears. An empty list has two
  // causes that are told apart below: nobody was found, or, say, two were found and both are
  // members.
  const others = search.found?.filter(({ id }) => !members.has(id));
  return (
    <section>
      <h3>Добавить участника</h3>
      <UserSearchForm search={search} />
      {search.error && (
        <p role="alert" className={styles.error}>
          {search.error}
        </p>
      )}
      {others?.length === 0 && (
        <p className={styles.nobody}>
          {search.found?.length === 0
            ? 'Никого не нашли. Попробуйте другой запрос.'
            : 'Все найденные уже в группе.'}
        </p>
      )}
      <ul aria-label="Найденные пользователи">
        {others?.map((person) => (
          <li key={person.id}>
            <PersonRow
              userId={person.id}
              name={person.displayName}
              avatarUrl={absoluteApiUrl(person.avatarUrl)}
              detail={person.username && `@${person.username}`}
            >
              <Button
                small
                disabled={isBusy}
                aria-label={`Добавить ${person.displayName}`}
                onClick={() =>
                  run('Не удалось добавить участника', () =>
                    chatsApi.addParticipant(group.id, person.id, 'member'),
                  )
                }
              >
                Добавить
              </Button>
            </PersonRow>
          </li>
        ))}
      </ul>
    </section>
  );
}
