/*
 * Wraps a text field in a context menu with editing and Markdown commands. Undo, redo, cut, copy
 * and select-all go to the browser's own editing, paste goes to the platform, and formatting is
 * computed from the field's current text and selection and passed to `apply`. A link takes a
 * detour through `LinkDialog`, whose address comes back to the same `format` function.
 */
import { type ReactElement, type RefObject, useState } from 'react';
import { flushSync } from 'react-dom';
import {
  applyMarkdownFormat,
  type ComposerTextEdit,
  type MarkdownFormat,
  markdownFormatLabels,
} from '../../../content/composer-editing';
import { useSignedIn } from '../../../core/account-context';
import {
  ContextMenu,
  ContextMenuTrigger,
  MenuContent,
  MenuItem,
  MenuSeparator,
  SubMenu,
} from '../../../ui/menu';
import { LinkDialog } from './link-dialog';
import styles from './textarea-menu.module.css';

/**
 * Literal types, so that `heading${level}` can be checked as a `MarkdownFormat`: level 2 gives
 * `heading2`.
 */
const HEADINGS = [1, 2, 3, 4, 5, 6] as const;

/** Commands of the page's own editing. */
const EDITS = [
  ['cut', 'Вырезать'],
  ['copy', 'Копировать'],
] as const;

interface TextareaMenuProps {
  textarea: RefObject<HTMLTextAreaElement | null>;
  apply: (edit: ComposerTextEdit) => void;
  onFormat?: (() => void) | undefined;
  disabled?: boolean | undefined;
  /**
   * Becomes the menu's trigger itself, through `render`, rather than being wrapped in another
   * element.
   */
  children: ReactElement;
}

/** The right button's menu of a text field. A field keeps its selection while the menu or the dialog has the focus. */
export function TextareaMenu({ textarea, apply, onFormat, disabled, children }: TextareaMenuProps) {
  const { platform } = useSignedIn();
  // While this is true, the menu's `finalFocus` gives null instead of the field, so that the
  // closing menu doesn't draw the focus away from the dialog.
  const [isLinkOpen, setLinkOpen] = useState(false);

  // `execCommand` takes no target and works on what has the focus, so the field must get it first.
  const edit = (command: string) => {
    textarea.current?.focus();
    document.execCommand(command);
  };
  const paste = () => {
    // By then the closing menu has given the focus back.
    requestAnimationFrame(() => {
      textarea.current?.focus();
      // Browsers generally don't let a page paste through `execCommand`, so the platform does it.
      // Without `editText` nothing is pasted.
      void platform.editText?.('paste');
    });
  };
  // Reads the text and selection at the moment of the command, not when the menu opened. `address`
  // is passed only for links, where an empty one removes the link.
  const format = (command: MarkdownFormat, address?: string) => {
    const { current } = textarea;
    if (!current) return;
    onFormat?.();
    apply(applyMarkdownFormat(current.value, current.selectionStart, current.selectionEnd, command, address));
  };
  const applyLink = (address: string) => {
    // Renders the dialog as closed before formatting. `apply` focuses the field and edits at its
    // selection, and a dialog that is still open could hold on to the focus.
    flushSync(() => setLinkOpen(false));
    format('link', address);
  };

  return (
    <>
      <ContextMenu disabled={disabled}>
        <ContextMenuTrigger render={children} />
        <MenuContent finalFocus={() => (isLinkOpen ? null : textarea.current)}>
          <MenuItem onClick={() => edit('undo')}>Отменить</MenuItem>
          <MenuItem onClick={() => edit('redo')}>Повторить</MenuItem>
          <MenuSeparator />
          {EDITS.map(([command, label]) => (
            <MenuItem key={command} onClick={() => edit(command)}>
              {label}
            </MenuItem>
          ))}
          <MenuItem onClick={paste}>Вставить</MenuItem>
          <MenuItem onClick={() => edit('selectAll')}>Выделить всё</MenuItem>
          <MenuSeparator />
          <SubMenu label="Форматирование">
            {markdownFormatLabels.map(([command, label]) => (
              <MenuItem key={command} onClick={() => format(command)}>
                <span className={styles[command]}>{label}</span>
              </MenuItem>
            ))}
            <MenuItem onClick={() => setLinkOpen(true)}>Ссылка</MenuItem>
            <SubMenu label="Заголовок">
              {HEADINGS.map((level) => (
                <MenuItem key={level} onClick={() => format(`heading${level}`)}>
                  Заголовок {level}
                </MenuItem>
              ))}
            </SubMenu>
          </SubMenu>
        </MenuContent>
      </ContextMenu>
      <LinkDialog
        open={isLinkOpen}
        finalFocus={textarea}
        onApply={applyLink}
        onClose={() => setLinkOpen(false)}
      />
    </>
  );
}
