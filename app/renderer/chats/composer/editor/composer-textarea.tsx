import {
  type AriaAttributes,
  type ClipboardEvent,
  type KeyboardEvent,
  type Ref,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from 'react';
import {
  type ComposerTextEdit,
  continueMarkdownList,
  isInsideOpenFence,
} from '../../../content/composer-editing';
import { useSignedIn } from '../../../core/account-context';
import type { Caret } from '../composer';
import styles from './composer-textarea.module.css';
import { TextareaMenu } from './textarea-menu';

const PLACEHOLDERS: Readonly<Record<string, string>> = {
  Подпись: 'Добавить подпись…',
  'Редактирование сообщения': 'Измените сообщение',
};

/** An input method may report the Enter that ended it a second time. */
const COMPOSITION_ECHO_MS = 100;

/** Replaces the selection in a way that leaves the undo history as it is. */
function insert(text: string): void {
  // `insertText` takes some milliseconds for each line, and the page dies of thousands.
  const html = text.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`);
  if (text.includes('\n') && document.execCommand('insertHTML', false, html)) return;
  document.execCommand(text ? 'insertText' : 'delete', false, text);
}

export interface ComposerTextareaHandle {
  readonly selectionStart: number;
  readonly selectionEnd: number;
  /** Null without the focus. */
  readonly focusedAt: Caret | null;
  focus(): void;
  setSelectionRange(start: number, end: number): void;
  /** Changes the text as if it had been typed: the user can undo it. */
  apply(edit: ComposerTextEdit): void;
}

interface ComposerTextareaProps extends AriaAttributes {
  ref?: Ref<ComposerTextareaHandle>;
  value: string;
  role?: 'combobox';
  disabled?: boolean;
  /** Takes no changes, but keeps the focus, which `disabled` would drop. */
  readOnly?: boolean;
  /** `isUndone`: the user has taken a change back, or has made it again. */
  onChange: (value: string, caret: number, isUndone?: boolean) => void;
  onSelect?: (value: string, caret: number) => void;
  /** Not called for an Enter that adds a line to the text. */
  onKeyDown: (event: KeyboardEvent) => void;
  onBlur?: () => void;
  onPaste?: (event: ClipboardEvent) => void;
  onCompositionStart?: () => void;
  onCompositionEnd?: (value: string, caret: number) => void;
  /** Called when the user formats the text. */
  onFormat?: () => void;
}

/** Markdown as plain text. All changes by the page go through the browser's own editing, so that undo still works. */
export function ComposerTextarea({
  ref,
  value,
  onChange,
  onSelect,
  onKeyDown,
  onCompositionStart,
  onCompositionEnd,
  onFormat,
  ...rest
}: ComposerTextareaProps) {
  const textarea = useRef<HTMLTextAreaElement>(null);
  const composition = useRef({ isActive: false, endedAt: Number.NEGATIVE_INFINITY });
  const { kind, mobileTextInput = false } = useSignedIn().platform.capabilities;

  // React would also change `defaultValue`, and then an undo takes back only one letter.
  useLayoutEffect(() => {
    const { current } = textarea;
    if (current && current.value !== value) current.value = value;
  }, [value]);

  const apply = ({ from, to, text, start, end }: ComposerTextEdit) => {
    const { current } = textarea;
    if (!current || current.readOnly) return;
    const { value: before, selectionDirection } = current;
    current.focus();
    current.setSelectionRange(from, to);
    if (from !== to || text) {
      const expected = before.slice(0, from) + text + before.slice(to);
      insert(text);
      if (current.value !== expected) current.value = expected;
      onChange(expected, end);
    }
    current.setSelectionRange(start, end, selectionDirection);
  };

  useImperativeHandle(ref, () => ({
    get selectionStart() {
      return textarea.current?.selectionStart ?? 0;
    },
    get selectionEnd() {
      return textarea.current?.selectionEnd ?? 0;
    },
    get focusedAt() {
      const { current } = textarea;
      if (!current || document.activeElement !== current) return null;
      return { start: current.selectionStart, end: current.selectionEnd };
    },
    focus: () => textarea.current?.focus(),
    setSelectionRange: (start, end) => textarea.current?.setSelectionRange(start, end),
    apply,
  }));

  const continueList = (key: 'Enter' | 'Tab', shift: boolean): boolean => {
    const { current } = textarea;
    if (!current) return false;
    const edit = continueMarkdownList(
      current.value,
      current.selectionStart,
      current.selectionEnd,
      key,
      shift,
    );
    if (edit) apply(edit);
    return edit !== undefined;
  };

  const handleKey = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    const { key, shiftKey, keyCode, nativeEvent, currentTarget } = event;
    const { isActive, endedAt } = composition.current;
    if (isActive || nativeEvent.isComposing || keyCode === 229) return;
    if (key === 'Enter' && event.timeStamp - endedAt < COMPOSITION_ECHO_MS) return;
    const isInCode =
      key === 'Enter' || key === 'Tab'
        ? isInsideOpenFence(currentTarget.value, currentTarget.selectionStart)
        : false;
    const isTextEnter = key === 'Enter' && (shiftKey || mobileTextInput);
    if (rest['aria-expanded'] && !isInCode && (key === 'Tab' || (key === 'Enter' && !isTextEnter))) {
      onKeyDown(event);
      if (event.defaultPrevented) return;
    }
    if ((key === 'Tab' || isTextEnter) && continueList(key as 'Tab' | 'Enter', shiftKey && key === 'Tab')) {
      event.preventDefault();
      return;
    }
    if (key === 'Enter' && (mobileTextInput || isInCode)) return;
    if (key !== 'Tab' || !rest['aria-expanded']) onKeyDown(event);
  };

  // Touch keyboards report the change of the text, not the pressed key.
  const beforeInput = useEffectEvent((event: InputEvent) => {
    const isLineBreak = event.inputType === 'insertLineBreak' || event.inputType === 'insertParagraph';
    if (!isLineBreak || event.isComposing || !event.cancelable) return;
    if (continueList('Enter', false)) event.preventDefault();
  });
  useEffect(() => {
    const { current } = textarea;
    if (!mobileTextInput || !current) return;
    const listener = (event: InputEvent) => beforeInput(event);
    current.addEventListener('beforeinput', listener);
    return () => current.removeEventListener('beforeinput', listener);
  }, [mobileTextInput]);

  const element = (
    <textarea
      ref={textarea}
      rows={1}
      className={styles.textarea}
      placeholder={PLACEHOLDERS[rest['aria-label'] ?? ''] ?? 'Введите сообщение'}
      enterKeyHint={mobileTextInput ? 'enter' : undefined}
      // The engine would write the text into its session files, in clear, where it outlives the draft and the sign-out.
      autoComplete="off"
      onChange={({ target, nativeEvent }) => {
        const isUndone = (nativeEvent as InputEvent).inputType?.startsWith('history');
        onChange(target.value, target.selectionStart, isUndone);
      }}
      onSelect={({ currentTarget }) => {
        if (!composition.current.isActive) onSelect?.(currentTarget.value, currentTarget.selectionStart);
      }}
      onKeyDown={handleKey}
      onCompositionStart={() => {
        composition.current.isActive = true;
        onCompositionStart?.();
      }}
      onCompositionEnd={({ currentTarget, timeStamp }) => {
        composition.current = { isActive: false, endedAt: timeStamp };
        onCompositionEnd?.(currentTarget.value, currentTarget.selectionStart);
      }}
      {...rest}
    />
  );
  if (kind === 'web') return element;
  return (
    <TextareaMenu textarea={textarea} apply={apply} onFormat={onFormat} disabled={rest.disabled}>
      {element}
    </TextareaMenu>
  );
}
