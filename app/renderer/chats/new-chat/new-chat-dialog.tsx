/*
 * Lets the user find a person to write to, or name a group and choose its people. NewChatDialog
 * turns each new dialog object into a fresh OneOpening, which shows search results or recent
 * contacts and gives each person the action that fits the mode. In group mode useNewGroup holds
 * the name, picture and participants, shared by the form, the list and the create button. Creation
 * goes in a fixed order: create the chat, note it as protected, upload the picture for a limited
 * time, then open the chat if the dialog is still open.
 */
import { Check, Info, Plus, X } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useSignedIn } from '../../core/account-context';
import { useAction } from '../../core/forms/use-action';
import { usePageActions } from '../../core/page-actions';
import { absoluteApiUrl } from '../../core/service-url';
import { within } from '../../core/time-limit';
import { useUserSearch } from '../../people/user-search';
import { UserSearchForm } from '../../people/user-search-form';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import { Field } from '../../ui/field';
import { AVATAR_TYPES, FileChooser } from '../../ui/file-chooser';
import { Notice } from '../../ui/notice';
import { PersonRow } from '../../ui/person-row';
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover';
import { LetterAvatar } from '../../ui/user-avatar';
import { useChats } from '../chats';
import styles from './new-chat-dialog.module.css';
import { forgetPendingGroup, pendingGroupRequestId } from './pending-group-creation';
import { type Person, recentDirectContacts } from './recent-direct-contacts';

/** A slower upload goes on while the new group is already open. */
const AVATAR_WAIT_MS = 20_000;

type Mode = 'direct' | 'group';

interface NewChatDialogProps {
  /** The same object for one opening; null while it is closed or waits under another dialog. */
  dialog: { readonly mode: Mode } | null;
  onClose: () => void;
}

/** Finds the person to write to, or the people for a new group. */
export function NewChatDialog({ dialog, onClose }: NewChatDialogProps) {
  // Remembers the last dialog that was not null. For example, A gives count 1, null keeps A
  // mounted but closed, A again stays at 1, and a new object B gives 2, whose new key discards all
  // that was entered.
  const [opening, setOpening] = useState({ dialog, count: 0 });
  // Setting state while rendering makes React render again at once, before the children. The next
  // pass finds both objects equal, so this does not loop; a caller that made a new object on each
  // render would break that.
  if (dialog && dialog !== opening.dialog) setOpening({ dialog, count: opening.count + 1 });
  // What was entered stays while a profile lies above, and is gone at the next opening.
  return (
    opening.dialog && (
      <OneOpening key={opening.count} mode={opening.dialog.mode} isOpen={dialog !== null} onClose={onClose} />
    )
  );
}

interface OneOpeningProps {
  mode: Mode;
  isOpen: boolean;
  onClose: () => void;
}

function OneOpening({ mode, isOpen, onClose }: OneOpeningProps) {
  const { user } = useSignedIn();
  const { openPerson, openProfile } = usePageActions();
  const chats = useStore(useChats().list.state, (list) => list.chats);
  // Typing in the search renders this component again; the contacts are worked out anew only when
  // the chats or the user change.
  const recent = useMemo(() => recentDirectContacts(chats, user.id), [chats, user.id]);
  const search = useUserSearch();
  const group = useNewGroup(isOpen, onClose);
  // Only group mode has the button that changes this, so a direct chat keeps its recent contacts
  // in view.
  const [hasRecent, setRecent] = useState(true);
  // Goes to the name field for a group and to the search field for a direct chat, so the dialog
  // starts at whichever comes first.
  const firstField = useRef<HTMLInputElement>(null);

  const isGroup = mode === 'group';
  // A query of spaces counts as none and leaves the recent contacts on screen.
  const isAsked = search.query.trim() !== '';
  // Until a search has an answer the list is empty rather than showing recent contacts as if they
  // were results.
  const people: readonly Person[] = isAsked ? (search.found ?? []) : hasRecent ? recent : [];
  // Needs an answer that is empty: a search without one yet, or one still running, does not say
  // that nobody was found.
  const isNobody = isAsked && search.found?.length === 0 && !search.isSearching;
  // A failed creation hides a failed search, and the notice picks its title by the same order.
  const error = group.error ?? search.error;

  const action = (person: Person) => {
    if (!isGroup) {
      return (
        <Button
          small
          aria-label={`Написать пользователю ${person.displayName}`}
          onClick={() =>
            openPerson({
              userId: person.id,
              displayName: person.displayName,
              avatarUrl: person.avatarUrl,
            })
          }
        >
          Написать
        </Button>
      );
    }
    // Only an explicit false blocks somebody; a person for whom this is unknown can still be
    // chosen.
    if (person.canAddToGroup === false) return <WhyNot name={person.displayName} />;
    return (
      <ParticipantToggle
        selected={group.participants.some(({ id }) => id === person.id)}
        name={person.displayName}
        onClick={() => group.toggle(person)}
      />
    );
  };

  // While the group is being created the dialog can't be dismissed and has no close button. It is
  // also kept rendered with isOpen false, which hides it without losing its state.
  return (
    <Dialog open={isOpen} onOpenChange={() => !group.isCreating && onClose()}>
      <DialogContent initialFocus={firstField} mobilePresentation="form" showCloseButton={!group.isCreating}>
        <DialogHeader title={isGroup ? 'Новый групповой чат' : 'Новый личный чат'}>
          {isGroup
            ? 'Укажите название и выберите хотя бы одного участника.'
            : 'Найдите пользователя, которому хотите написать.'}
        </DialogHeader>
        <div className={styles.content}>
          {isGroup && <GroupForm group={group} titleField={firstField} />}
          <UserSearchForm search={search} ref={isGroup ? undefined : firstField} />
          {isGroup && (
            <Button
              look="link"
              className={styles.recent}
              aria-expanded={hasRecent}
              onClick={() => setRecent(!hasRecent)}
            >
              Пригласить недавних собеседников
            </Button>
          )}
          {error && (
            <Notice tone="error" title={group.error ? 'Не удалось создать группу' : 'Поиск недоступен'}>
              {error}
            </Notice>
          )}
          {isNobody && <p className={styles.nobody}>Никого не нашли. Попробуйте другой запрос.</p>}
          {people.length > 0 && (
            <ul aria-label={isAsked ? 'Результаты поиска' : 'Недавние собеседники'} className={styles.people}>
              {people.map((person) => (
                <li key={person.id}>
                  <PersonRow
                    userId={person.id}
                    name={person.displayName}
                    avatarUrl={absoluteApiUrl(person.avatarUrl)}
                    detail={
                      person.username
                        ? `@${person.username}`
                        : person.email || person.phone || 'Профиль Nadri'
                    }
                    actionLabel={`Открыть профиль ${person.displayName}`}
                    onClick={() => openProfile(person.id)}
                  >
                    {action(person)}
                  </PersonRow>
                </li>
              ))}
            </ul>
          )}
        </div>
        {isGroup && (
          <div className={styles.create}>
            <DialogFooter>
              <Button
                look="primary"
                busy={group.isCreating}
                disabled={!group.isComplete}
                onClick={group.create}
              >
                Создать группу
              </Button>
            </DialogFooter>
          </div>
        )}
      </DialogContent>
    </Dialog>
  );
}

/**
 * Holds the group being put together and creates it. Its state lives as long as one opening, so
 * nothing has to be reset after success.
 */
function useNewGroup(isOpen: boolean, onClose: () => void) {
  const { user, services } = useSignedIn();
  const { openChat } = usePageActions();
  const { list } = useChats();
  const [title, setTitle] = useState('');
  const [avatar, setAvatar] = useState<File | null>(null);
  const [participants, setParticipants] = useState<readonly Person[]>([]);
  const { busy: isCreating, error, run } = useAction();
  // The creation runs across several awaits and would otherwise see isOpen as it was when the
  // button was pressed.
  const isStillOpen = useRef(isOpen);
  useEffect(() => {
    isStillOpen.current = isOpen;
    // Also covers unmounting, as when a new opening replaces this one: the old creation then
    // finishes without closing or opening anything.
    return () => {
      isStillOpen.current = false;
    };
  }, [isOpen]);

  const name = title.trim();
  const isComplete = name !== '' && participants.length > 0;
  const create = async () => {
    // Sorted so that the order of choosing makes no difference: picking b and then a gives a, b,
    // just as the other way round. The array comes fresh from map, so the state is not reordered.
    const ids = participants.map(({ id }) => id).sort();
    const { chatsApi } = services;
    // If this throws, the pending group is not forgotten, and another try asks for its request id
    // with the same user, name and people.
    const { chatId } = await chatsApi.createChat(name, ids, pendingGroupRequestId(user.id, name, ids));
    forgetPendingGroup(user.id);
    // Has to come before the refresh and before the chat opens, so that the list already knows the
    // chat as protected.
    list.noteProtected(chatId);
    if (avatar) {
      // The group exists by now, so a failed or slow picture is only logged; an error passed on
      // would be reported as a group that could not be created.
      await within(AVATAR_WAIT_MS, chatsApi.uploadGroupAvatar(chatId, avatar)).catch((failure) =>
        console.warn('[group] avatar upload failed', failure),
      );
    }
    // A notification may have led the user elsewhere.
    if (isStillOpen.current) {
      onClose();
      openChat(chatId);
    }
    // Runs even when the user has moved on, because the new group belongs in the list either way.
    void list.refresh();
  };
  const toggle = (person: Person) => {
    // The ids have already been sent, so a later change would show people who are not in the
    // group.
    if (isCreating) return;
    setParticipants((chosen) =>
      chosen.some(({ id }) => id === person.id)
        ? chosen.filter(({ id }) => id !== person.id)
        : [...chosen, person],
    );
  };
  return {
    title,
    setTitle,
    avatar,
    setAvatar,
    participants,
    toggle,
    isComplete,
    isCreating,
    error,
    // The check is repeated here because submitting the form calls this too, without passing the
    // disabled button.
    create: () => void (isComplete && run(create)),
  };
}

interface GroupFormProps {
  group: ReturnType<typeof useNewGroup>;
  titleField: React.Ref<HTMLInputElement>;
}

function GroupForm({ group, titleField }: GroupFormProps) {
  const { title, avatar, participants, isCreating } = group;
  const chooser = useRef<HTMLInputElement>(null);
  const preview = useObjectUrl(avatar);
  // Takes the first whole character, so an emoji is not cut in half: "поход" gives "п", shown as
  // "П", and an empty title falls back to "Г".
  const [letter = 'Г'] = title.trim();
  return (
    <form
      className={styles.group}
      onSubmit={(event) => {
        // Without this, Enter in the name field would make the browser submit the form and load a
        // page.
        event.preventDefault();
        group.create();
      }}
    >
      <Field
        ref={titleField}
        label="Название"
        placeholder="Команда продукта"
        maxLength={100}
        required
        readOnly={isCreating}
        value={title}
        onChange={(event) => group.setTitle(event.target.value)}
      />
      <fieldset className={styles.avatar} disabled={isCreating}>
        <legend>Аватар (необязательно)</legend>
        <LetterAvatar
          id={title.trim()}
          letters={letter.toLocaleUpperCase()}
          avatarUrl={preview}
          label="Предпросмотр аватара группы"
        />
        <FileChooser ref={chooser} accept={AVATAR_TYPES} onChoose={([file]) => group.setAvatar(file)} />
        <Button small onClick={() => chooser.current?.click()}>
          Выбрать
        </Button>
        {avatar && (
          <Button look="icon" small aria-label="Убрать аватар" onClick={() => group.setAvatar(null)}>
            <X aria-hidden="true" />
          </Button>
        )}
      </fieldset>
      {participants.length > 0 && (
        <fieldset className={styles.chosen} disabled={isCreating}>
          <legend>Участники ({participants.length})</legend>
          {participants.map((person) => (
            <button
              key={person.id}
              type="button"
              aria-label={`Убрать ${person.displayName}`}
              onClick={() => group.toggle(person)}
            >
              <bdi>{person.displayName}</bdi>
              <X size={14} aria-hidden="true" />
            </button>
          ))}
        </fieldset>
      )}
    </form>
  );
}

/**
 * Gives a chosen file a temporary address for the preview. It is null on the first render after a
 * choice, since the address is made in an effect, and each one is revoked when the file changes or
 * the form goes away, or the browser would keep the file in memory.
 */
function useObjectUrl(file: File | null): string | null {
  const [url, setUrl] = useState<string | null>(null);
  useEffect(() => {
    if (!file) return;
    const made = URL.createObjectURL(file);
    setUrl(made);
    return () => {
      // Removing the picture makes the next effect return early, so the address has to be cleared
      // here.
      setUrl(null);
      URL.revokeObjectURL(made);
    };
  }, [file]);
  return url;
}

interface ParticipantToggleProps {
  selected: boolean;
  name: string;
  onClick: () => void;
}

/**
 * Both states share one button, so it keeps the focus when a click turns adding into removing.
 */
function ParticipantToggle({ selected, name, onClick }: ParticipantToggleProps) {
  const Icon = selected ? Check : Plus;
  return (
    <Button
      look="icon"
      aria-pressed={selected}
      data-purpose={selected ? 'remove' : 'add'}
      aria-label={`${selected ? 'Убрать' : 'Добавить'} ${name}`}
      onClick={onClick}
    >
      <Icon size={18} aria-hidden="true" />
    </Button>
  );
}

/**
 * Stands in place of the toggle for somebody who can't be added, so the reason can be opened where
 * the button would have been.
 */
function WhyNot({ name }: { name: string }) {
  return (
    <Popover>
      <PopoverTrigger render={<Button look="icon" aria-label={`Почему нельзя добавить ${name}`} />}>
        <Info size={18} aria-hidden="true" />
      </PopoverTrigger>
      <PopoverContent label="Почему нельзя добавить" align="end">
        Пользователь запретил добавлять его в группы
      </PopoverContent>
    </Popover>
  );
}
