/*
 * Renders the row in which a message is typed or edited, and hands it over for sending. The text
 * and its mentions live in the composer's store: the field reports an edit, the mentions are moved
 * along with it, both are written to the store, and the stored text comes back as the field's
 * value. Mentions and emoji picked from a list are put in through the field's own apply. The
 * mention being typed is held apart from the text and checked against it, so a text replaced from
 * elsewhere drops it. The button and the Enter key share one submit with its conditions.
 */
import type { ChatParticipant, Mention } from '@nadri/api-client';
import { API_ORIGIN } from '@nadri/shared/configuration';
import { Check, Paperclip, SendHorizontal, Smile } from 'lucide-react';
import { type KeyboardEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useStore } from 'zustand';
import type { VoiceNoteRecorder } from '../../audio/recording/voice-note-recorder';
import { insertEmojiAt, recentEmojis } from '../../content/emoji/recent-emojis';
import {
  findMentionTrigger,
  insertMention,
  type MentionCandidate,
  type MentionContext,
  type MentionTrigger,
  mentionCandidates,
  mentionPopupAction,
  rebaseMentions,
} from '../../content/mention-typing';
import { RecentTexts } from '../../content/recent-texts';
import { useSignedIn } from '../../core/account-context';
import { useOfflineMode } from '../../core/offline-context';
import { isTypingText } from '../../core/page-environment';
import { EmojiPicker } from '../../messages/emoji/load-emoji-picker';
import { MENTION_LISTBOX_ID, MentionListbox, mentionOptionId } from '../../messages/mention-listbox';
import { AreaBoundary } from '../../ui/area-boundary';
import { Button } from '../../ui/button';
import { FileChooser } from '../../ui/file-chooser';
import { useLayer } from '../../ui/layers';
import { Notice } from '../../ui/notice';
import { Spinner } from '../../ui/spinner';
import { ATTACHMENT_PICKER_ACCEPT } from './attachments/mixed-attachment-dialog';
import { filesFromClipboard } from './attachments/sortable-files';
import type { Composer } from './composer';
import styles from './composer-area.module.css';
import { ComposerTextarea, type ComposerTextareaHandle } from './editor/composer-textarea';
import { useMassMentionQuestion } from './mass-mention-question';
import { VoiceRecorder } from './voice-recorder';

interface ComposerInputProps {
  composer: Composer;
  /** The chat has its keys, so files and voice notes can be sent as well. */
  isReady: boolean;
  /** Undefined where mentions aren't possible. */
  mentionable?: readonly ChatParticipant[] | undefined;
  community?: MentionContext | undefined;
  /** Null where voice notes can't be sent. */
  recorder: VoiceNoteRecorder | null;
}

/** Total length of the earlier texts whose mentions an undo brings back. */
const EARLIER_LENGTH = 1_000_000;

/**
 * One constant array, because a new one as the default in each render would make the memoized
 * candidates be computed again every time.
 */
const NOBODY: readonly ChatParticipant[] = [];

export function ComposerInput({
  composer,
  isReady,
  mentionable = NOBODY,
  community,
  recorder,
}: ComposerInputProps) {
  const { target } = composer;
  // Read without a selector, so this component renders again on any change to the composer's
  // state. The selectors further down serve as dependencies of effects.
  const { text, mentions, editingMessageId, composerError, sending, composerFiles } = useStore(
    composer.state,
  );
  const editor = useRef<ComposerTextareaHandle>(null);
  const isEditing = editingMessageId !== null;
  const hasMentions = community !== undefined || mentionable.length > 0;
  const mentioning = useMentioning({ composer, editor, mentionable, community, isEnabled: hasMentions });
  const { trigger, candidates, activeIndex } = mentioning;

  // In the same commit that removes the previous field, so that no typed letter is lost.
  useLayoutEffect(() => composer.show(() => editor.current?.focusedAt ?? null), [composer]);
  // The effect compares the object itself, so a request for the same range runs again if it comes
  // as a new object. As a layout effect it sets focus and selection before the browser paints.
  const focusAt = useStore(composer.state, (state) => state.focusAt);
  useLayoutEffect(() => {
    if (!focusAt) return;
    editor.current?.focus();
    editor.current?.setSelectionRange(focusAt.start, focusAt.end);
  }, [focusAt]);

  // After choosing to edit or reply, the user writes.
  const replyId = useStore(composer.state, ({ reply }) => reply?.messageId);
  useEffect(() => {
    // Ending an edit or removing the reply also runs this effect, and must not pull the focus
    // here.
    if (editingMessageId === null && !replyId) return;
    // Both may also come back from the last run or from another device, while the user is typing elsewhere.
    if (isTypingText() && !editor.current?.focusedAt) return;
    // Read from the store instead of the rendered text: with the text as a dependency, the caret
    // would jump to the end at every keystroke during an edit or reply.
    const { length } = composer.state.getState().text;
    editor.current?.focus();
    editor.current?.setSelectionRange(length, length);
  }, [composer, editingMessageId, replyId]);

  // Created once by the initializer and kept for as long as this field is mounted.
  const [earlierMentions] = useState(() => new RecentTexts<Mention[]>(EARLIER_LENGTH));
  // Takes every edit of the field. The current state is read from the store, not from the last
  // render, so two edits before a render still build on each other. With an unchanged text only
  // the caret is followed.
  const change = (value: string, caret: number, isUndone = false) => {
    const current = composer.state.getState();
    if (value !== current.text) {
      // Stored under the old text before it is replaced. Rebasing can drop a mention whose name
      // was edited, and could not bring it back from the later text alone.
      if (current.mentions.length > 0) earlierMentions.get(current.text, () => [...current.mentions]);
      const moved = rebaseMentions(current.text, value, current.mentions, caret);
      // An undo looks for the mentions kept for exactly the text it returns to. If there are none,
      // the rebased ones are used.
      const changed = isUndone ? earlierMentions.get(value, () => moved) : moved;
      // An edit keeps the format of its message; typing a new message sets markdown.
      composer.change({ text: value, mentions: changed, ...(!isEditing && { contentFormat: 'markdown' }) });
    }
    mentioning.follow(value, caret);
  };
  // Replaces the typed sign and query with the chosen candidate. The text goes in through the
  // field, and the mentions are set after that, so that this list is the one that stays.
  const selectMention = (candidate: MentionCandidate | undefined) => {
    if (!trigger || !candidate) return;
    const inserted = insertMention(text, mentions, trigger, candidate);
    // A space that follows already is replaced as well.
    const to = text.length - (inserted.text.length - inserted.cursor);
    const name = inserted.text.slice(trigger.start, inserted.cursor);
    const end = inserted.cursor;
    editor.current?.apply({ from: trigger.start, to, text: name, start: end, end });
    composer.change({ mentions: inserted.mentions });
    mentioning.close();
  };
  const insertEmoji = (emoji: string) => {
    // Without a field the emoji goes to the end of the text: both positions fall back to its
    // length. A selection is replaced.
    const { selectionStart: start = text.length, selectionEnd: end = start } = editor.current ?? {};
    // Only the caret is taken from the result, as the field makes the replacement itself.
    const { caret } = insertEmojiAt(text, emoji, start, end);
    editor.current?.apply({ from: start, to: end, text: emoji, start: caret, end: caret });
    mentioning.close();
  };

  const isSavedOnly = useOfflineMode() === 'saved';
  // An edit may be saved with an empty text, while a new message needs more than spaces.
  const canSend = !isSavedOnly && (isEditing || text.trim() !== '');
  const { ask, question } = useMassMentionQuestion(composer, community);
  // Enter gets here even when the button is disabled, so the conditions are checked again. With
  // files attached, nothing is sent from this field.
  const submit = () => {
    if (sending || !canSend || composerFiles.length > 0) return;
    // Only a new message goes through the question about mass mentions, which gets the sending as
    // a callback. A saved edit skips it.
    if (isEditing) void composer.submit();
    else ask(() => composer.submit());
  };
  // The list of mentions gets the key first. If it has no use for it, only Enter without Shift is
  // handled, and other keys return early to keep their usual effect. A repeated Enter sends
  // nothing but still reaches preventDefault, so it adds no line break.
  const handleKey = (event: KeyboardEvent) => {
    const action = trigger && mentionPopupAction(event.key, candidates.length > 0, false);
    if (action === 'select') selectMention(candidates[activeIndex]);
    else if (action === 'close') mentioning.close();
    else if (action) mentioning.move(action === 'next' ? 1 : -1);
    else if (event.key !== 'Enter' || event.shiftKey) return;
    // Held down, it would also send the draft that follows a saved edit.
    else if (!event.repeat) submit();
    event.preventDefault();
  };
  // One Escape closes one thing: the list of mentions, the emoji, then the edit.
  useLayer(isEditing, { modal: false, close: () => composer.cancelEdit() });

  const isListOpen = trigger !== null && candidates.length > 0;
  // The list's id and the active option are named only while the list is in the page, since
  // otherwise they would point to nothing.
  const combobox = hasMentions
    ? ({
        role: 'combobox',
        'aria-autocomplete': 'list',
        'aria-expanded': isListOpen,
        'aria-controls': isListOpen ? MENTION_LISTBOX_ID : undefined,
        'aria-activedescendant': isListOpen ? mentionOptionId(activeIndex) : undefined,
      } as const)
    : {};
  return (
    <>
      <div className={styles.row} data-invalid={composerError ? true : undefined}>
        {isListOpen && (
          <div className={`${styles.popup} ${styles.mentions}`}>
            <MentionListbox
              participants={mentionable}
              query={trigger.query}
              activeIndex={activeIndex}
              apiBaseUrl={API_ORIGIN}
              onSelect={selectMention}
              trigger={trigger.trigger ?? '@'}
              {...(community && { community })}
              currentUserId={mentioning.userId}
            />
          </div>
        )}
        {isReady && !isEditing && (
          <AttachButton composer={composer} disabled={!!target.person || sending || isSavedOnly} />
        )}
        <ComposerTextarea
          ref={editor}
          value={text}
          aria-label={isEditing ? 'Редактирование сообщения' : 'Новое сообщение'}
          aria-invalid={composerError !== null}
          onChange={change}
          onSelect={mentioning.follow}
          onKeyDown={handleKey}
          onBlur={() => composer.stopTyping()}
          onFormat={() => composer.change({ contentFormat: 'markdown' })}
          onCompositionStart={mentioning.close}
          onCompositionEnd={mentioning.follow}
          onPaste={(event) => {
            // Where files can't be sent the list is empty, and the paste goes on as usual. The
            // same happens if the composer doesn't take the files.
            const files = isReady && !isSavedOnly ? filesFromClipboard(event.clipboardData) : [];
            if (files.length > 0 && composer.addFiles(files)) event.preventDefault();
          }}
          {...combobox}
        />
        {isReady && recorder && target.chatId && (
          <VoiceRecorder
            composer={composer}
            recorder={recorder}
            hidden={isEditing}
            collapsed={text !== ''}
            disabled={sending || isSavedOnly || composerFiles.length > 0}
          />
        )}
        <EmojiButton disabled={sending} onSelect={insertEmoji} />
        <Button
          look="primary"
          className={styles.send}
          busy={sending}
          disabled={!canSend && !sending}
          aria-label={isEditing ? 'Сохранить изменения' : 'Отправить сообщение'}
          data-purpose={isEditing ? 'save' : 'send'}
          // The text keeps the focus.
          onMouseDown={(event) => event.preventDefault()}
          onClick={submit}
        >
          {isEditing ? (
            <Check size={18} aria-hidden="true" />
          ) : (
            <SendHorizontal size={18} aria-hidden="true" />
          )}
        </Button>
      </div>
      {composerError && (
        <div className={styles.error}>
          <Notice tone="error" title={composerError} onClose={() => composer.clearErrors()} />
        </div>
      )}
      {question}
    </>
  );
}

interface MentioningOptions {
  composer: Composer;
  editor: React.RefObject<ComposerTextareaHandle | null>;
  mentionable: readonly ChatParticipant[];
  community: MentionContext | undefined;
  isEnabled: boolean;
}

/** The mention being typed, and its candidates. */
function useMentioning({ composer, mentionable, community, isEnabled }: MentioningOptions) {
  const { user } = useSignedIn();
  const [typed, setTrigger] = useState<MentionTrigger | null>(null);
  // The text also changes when it is sent, or edited on another device.
  const trigger = useStore(composer.state, ({ text }) =>
    typed && text.slice(typed.start + 1, typed.end) === typed.query && /[@#]/.test(text.charAt(typed.start))
      ? typed
      : null,
  );
  // May lie past the end when the list gets shorter by itself, so activeIndex limits it: 4 becomes
  // 2 with three candidates, and 0 with none.
  const [index, setIndex] = useState(0);
  const query = trigger?.query;
  const sign = trigger?.trigger;
  // Depends on the query and sign, not on the trigger object, so a new trigger with the same two
  // doesn't compute the list again.
  const candidates = useMemo(
    () => (query === undefined ? [] : mentionCandidates(mentionable, query, sign ?? '@', community, user.id)),
    [mentionable, query, sign, community, user.id],
  );
  return {
    userId: user.id,
    trigger: isEnabled ? trigger : null,
    candidates,
    activeIndex: Math.min(index, Math.max(0, candidates.length - 1)),
    follow(value: string, caret: number) {
      const next = findMentionTrigger(value, caret, composer.state.getState().mentions) ?? null;
      // Caret reports come without a change of the mention too. Going on would set the choice back
      // to the first candidate.
      if (next?.start === trigger?.start && next?.query === trigger?.query) return;
      setTrigger(next);
      setIndex(0);
    },
    // Goes round at both ends. From 0 one step back among three gives (0 - 1 + 3) % 3 = 2; without
    // the added length it would be -1. Needs at least one candidate, as a remainder by zero is
    // NaN.
    move: (by: number) => setIndex((current) => (current + by + candidates.length) % candidates.length),
    close: () => setTrigger(null),
  };
}

function AttachButton({ composer, disabled }: { composer: Composer; disabled: boolean }) {
  // The visible button opens the file dialog by clicking this input.
  const picker = useRef<HTMLInputElement>(null);
  return (
    <>
      <FileChooser
        ref={picker}
        multiple
        accept={ATTACHMENT_PICKER_ACCEPT}
        onChoose={(files) => composer.addFiles(files)}
      />
      <Button
        look="icon"
        aria-label="Прикрепить файлы"
        title="Прикрепить файлы"
        disabled={disabled}
        onClick={() => picker.current?.click()}
      >
        <Paperclip size={18} aria-hidden="true" />
      </Button>
    </>
  );
}

const EMOJI_PANEL_ID = 'composer-emoji-picker';

function EmojiButton({ disabled, onSelect }: { disabled: boolean; onSelect: (emoji: string) => void }) {
  const { user } = useSignedIn();
  const [isOpen, setOpen] = useState(false);
  // A copy taken at opening, so that recording a choice doesn't reorder the open panel.
  const [recent, setRecent] = useState<readonly string[]>([]);
  const button = useRef<HTMLButtonElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  useLayer(isOpen, {
    modal: false,
    // Closing as a layer returns the focus to the button, as the focused element may vanish with
    // the panel. A press outside leaves the focus to whatever was pressed.
    close() {
      setOpen(false);
      button.current?.focus();
    },
  });
  useEffect(() => {
    if (!isOpen) return;
    const closeOutside = ({ target }: PointerEvent) => {
      // The button counts as inside. Otherwise pressing it would close the panel, and the click
      // that follows would open it again.
      const isInside = [panel, button].some(({ current }) => current?.contains(target as Node));
      if (!isInside) setOpen(false);
    };
    document.addEventListener('pointerdown', closeOutside);
    return () => document.removeEventListener('pointerdown', closeOutside);
  }, [isOpen]);

  return (
    <>
      {isOpen && (
        <div
          ref={panel}
          id={EMOJI_PANEL_ID}
          role="dialog"
          aria-label="Выбор эмодзи"
          className={`${styles.popup} ${styles.emoji}`}
        >
          <AreaBoundary>
            <EmojiPicker
              placeholder={
                <div className={styles.emojiLoading}>
                  <Spinner />
                </div>
              }
              recent={recent}
              onSelect={(emoji) => {
                // The panel stays open, so several emoji can be chosen in a row.
                onSelect(emoji);
                // Shown at the next opening: it must not move under the pointer.
                recentEmojis.record(user.id, emoji);
              }}
            />
          </AreaBoundary>
        </div>
      )}
      <Button
        ref={button}
        look="icon"
        aria-label="Открыть выбор эмодзи"
        aria-expanded={isOpen}
        aria-controls={isOpen ? EMOJI_PANEL_ID : undefined}
        aria-pressed={isOpen}
        disabled={disabled}
        onClick={() => {
          if (!isOpen) setRecent(recentEmojis.read(user.id));
          setOpen(!isOpen);
        }}
      >
        <Smile size={18} aria-hidden="true" />
      </Button>
    </>
  );
}
