/*
 * Two dialogs about the reactions of a message: one picks an emoji, the other lists who chose a
 * given emoji and lets the user add or remove their own. Neither keeps state: whether they are
 * open comes in through props, and choices and closing go out through callbacks. The list of
 * authors also needs the message view, so it must be rendered inside a conversation, or
 * `useMessageView` throws.
 */
import type { Reaction } from '@nadri/api-client';
import { participantCountLabel } from '../content/participant-count';
import { absoluteApiUrl } from '../core/service-url';
import { Button } from '../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../ui/dialog';
import { PersonRow } from '../ui/person-row';
import { LoadingText } from '../ui/skeleton';
import { Tag } from '../ui/tag';
import { EmojiGlyph } from './emoji/emoji-glyph';
import { EmojiPicker } from './emoji/load-emoji-picker';
import { useMessageView } from './message-view';
import styles from './reaction-dialogs.module.css';

interface ReactionPickerDialogProps {
  open: boolean;
  recent: readonly string[];
  /**
   * Choosing does not call `onClose` here; whoever handles the choice decides whether the dialog
   * closes.
   */
  onSelect: (emoji: string) => void;
  onClose: () => void;
}

export function ReactionPickerDialog({ open, recent, onSelect, onClose }: ReactionPickerDialogProps) {
  // The dialog only asks to be closed: `onClose` has to change `open`, or it stays on screen.
  return (
    <Dialog open={open} onOpenChange={(next) => !next && onClose()}>
      <DialogContent className={styles.picker}>
        <DialogHeader title="Выбрать реакцию">Реакция появится под сообщением.</DialogHeader>
        <EmojiPicker
          placeholder={<LoadingText>Загрузка эмодзи</LoadingText>}
          recent={recent}
          onSelect={onSelect}
        />
      </DialogContent>
    </Dialog>
  );
}

interface ReactionAuthorsDialogProps {
  /** Null while the dialog is closed. */
  reaction: Reaction | null;
  /**
   * Gets the emoji whether the user's reaction is to be added or removed; `reaction.me` changes
   * only the look and the label of the button.
   */
  onToggle: (emoji: string) => void;
  onClose: () => void;
}

export function ReactionAuthorsDialog({ reaction, onToggle, onClose }: ReactionAuthorsDialogProps) {
  const { currentUser, currentProfile } = useMessageView();
  // An empty `users` counts as not loaded yet, while the header already shows `reaction.count`.
  // The authors pass through `currentProfile`, so the names and pictures are the newest known and
  // not those stored with the reaction.
  return (
    <Dialog open={reaction !== null} onOpenChange={(next) => !next && onClose()}>
      {reaction && (
        <DialogContent>
          <DialogHeader
            title={
              <>
                <EmojiGlyph emoji={reaction.emoji} className={styles.emoji} /> Реакция
              </>
            }
          >
            {participantCountLabel(reaction.count)}
          </DialogHeader>
          {reaction.users.length === 0 ? (
            <LoadingText>Список участников загружается</LoadingText>
          ) : (
            <ul className={styles.authors}>
              {reaction.users.map(currentProfile).map(({ id, displayName, avatarUrl }) => (
                <li key={id}>
                  <PersonRow userId={id} name={displayName} avatarUrl={absoluteApiUrl(avatarUrl)}>
                    {id === currentUser.id && <Tag>Вы</Tag>}
                  </PersonRow>
                </li>
              ))}
            </ul>
          )}
          <DialogFooter>
            <Button look={reaction.me ? 'outline' : 'primary'} onClick={() => onToggle(reaction.emoji)}>
              <EmojiGlyph emoji={reaction.emoji} className={styles.emoji} />
              {reaction.me ? 'Удалить мою реакцию' : 'Добавить реакцию'}
            </Button>
          </DialogFooter>
        </DialogContent>
      )}
    </Dialog>
  );
}
