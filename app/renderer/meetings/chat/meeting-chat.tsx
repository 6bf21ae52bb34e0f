/*
 * Shows the chat panel of a meeting: the message list, a line for screen readers and the draft. A
 * ChatSession holds the state; the components read it through zustand and call the session's
 * methods, so data flows back to them only through that state. MeetingChat creates the session
 * once, starts it on mount and stops it on unmount, also while the panel is hidden. The unread
 * count and a revoked token are passed up to the parent.
 */
import { Image, MessageSquare, X } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useFileObjectUrl } from '../../attachments/blobs/use-file-object-url';
import { MediaServicesContext } from '../../attachments/media-services';
import { MediaViewerHost } from '../../attachments/viewer/media-viewer-host';
import { formatMaterialSize } from '../../content/shared-material';
import { MessageScroller } from '../../messages/list/message-scroller';
import { Button } from '../../ui/button';
import { EmptyState } from '../../ui/empty-state';
import { FileCard } from '../../ui/file-card';
import { FileChooser } from '../../ui/file-chooser';
import { Notice } from '../../ui/notice';
import { ProgressBar } from '../../ui/progress-bar';
import { TextArea } from '../../ui/text-area';
import { ChatMessage } from './chat-message';
import { ChatPictures } from './chat-pictures';
import { CHAT_IMAGE_TYPES, ChatSession, type MeetingChatMessage } from './chat-session';
import styles from './meeting-chat.module.css';

export const MEETING_CHAT_ID = 'meeting-chat';
/**
 * The browser applies this limit in UTF-16 units, so one emoji counts as two or more.
 */
const LONGEST_TEXT = 4000;

export interface MeetingChatProps {
  link: string;
  leaveToken: string;
  visible: boolean;
  onClose: () => void;
  onUnread: (count: number) => void;
  /** The service no longer accepts the leave token. */
  onRevoked: () => void;
}

/**
 * Defined outside the components so that the scroller gets the same function on each render.
 */
const idOf = ({ id }: MeetingChatMessage) => id;

export function MeetingChat({ link, leaveToken, visible, onClose, onUnread, onRevoked }: MeetingChatProps) {
  // The session is created once and would otherwise hold on to the onRevoked of the first render.
  const revoked = useEffectEvent(onRevoked);
  // The initializers run only for the first render. A later change of link or leaveToken does not
  // reach the session or the pictures, so another meeting needs a newly mounted component.
  const [chat] = useState(() => new ChatSession({ link, leaveToken, revoked: () => revoked() }));
  const [pictures] = useState(() => new ChatPictures(leaveToken));
  // Each value has its own selector, so typing in the draft, which changes only the text, does not
  // render the message list again.
  const messages = useStore(chat.state, (state) => state.messages);
  const loading = useStore(chat.state, (state) => state.loading);
  const pollError = useStore(chat.state, (state) => state.pollError);
  const unreadCount = useStore(chat.state, (state) => state.unreadCount);
  const field = useRef<HTMLTextAreaElement>(null);

  // Both dependencies keep their identity, so ordinary renders do not restart the session. The
  // cleanup stops it first and then clears the blobs of the pictures.
  useEffect(() => {
    const stop = chat.start();
    return () => {
      stop();
      pictures.blobs.clear();
    };
  }, [chat, pictures]);
  // With the effect event, a new onUnread function alone causes no report. The count is reported
  // on mount and after each change.
  const reportUnread = useEffectEvent(onUnread);
  useEffect(() => reportUnread(unreadCount), [unreadCount]);
  // Runs after the page is updated, when the hidden attribute is already gone. A hidden field
  // could not take the focus.
  useEffect(() => {
    chat.setVisible(visible);
    if (visible) field.current?.focus();
  }, [chat, visible]);

  return (
    <aside
      id={MEETING_CHAT_ID}
      className={styles.chat}
      aria-label="Чат встречи"
      hidden={!visible}
      onDragOver={(event) => event.preventDefault()}
      onDrop={(event) => {
        // Without this and the handler for dragging over, the browser would refuse the drop or
        // open the file in place of the page.
        event.preventDefault();
        // Of several files the first is taken. Dragged text brings no file, so pickImage is then
        // given undefined.
        chat.pickImage(event.dataTransfer.files[0]);
      }}
    >
      <header>
        <h2>Чат встречи</h2>
        <Button look="icon" small aria-label="Закрыть чат" onClick={onClose}>
          <X size={16} aria-hidden="true" />
        </Button>
      </header>
      <p className={styles.hint}>Только участникам этой встречи. После её завершения чат недоступен.</p>
      {pollError && (
        <Notice
          title={pollError}
          action={
            <Button look="link" onClick={chat.refresh}>
              Обновить
            </Button>
          }
        />
      )}
      {messages.length === 0 ? (
        <div className={styles.empty}>
          <EmptyState
            icon={<MessageSquare size={22} />}
            title={loading ? 'Загружаем чат…' : 'Сообщений пока нет'}
          >
            Напишите участникам или отправьте изображение.
          </EmptyState>
        </div>
      ) : (
        visible && <Messages messages={messages} link={link} ownId={chat.ownId} pictures={pictures} />
      )}
      <LatestMessage messages={messages} ownId={chat.ownId} />
      <Draft chat={chat} field={field} />
    </aside>
  );
}

interface MessagesProps {
  messages: readonly MeetingChatMessage[];
  link: string;
  ownId: string;
  pictures: ChatPictures;
}

/**
 * Mounted only while the panel is visible and has messages, so the scroller and the viewer start
 * anew at each opening. The context supplies the pictures to everything below it, the viewer
 * included.
 */
function Messages({ messages, link, ownId, pictures }: MessagesProps) {
  return (
    <MediaServicesContext value={pictures}>
      <MediaViewerHost>
        <div className={styles.messages}>
          <MessageScroller
            label="Сообщения встречи"
            items={messages}
            keyOf={idOf}
            idOf={idOf}
            renderItem={(message) => (
              <ChatMessage message={message} link={link} isOwn={message.senderId === ownId} />
            )}
          />
        </div>
      </MediaViewerHost>
    </MediaServicesContext>
  );
}

/** Read aloud by screen readers. The list itself also changes when it is scrolled. */
function LatestMessage({ messages, ownId }: Pick<MessagesProps, 'messages' | 'ownId'>) {
  // Own messages are skipped, so users do not hear what they have just written. Without a message
  // from others the paragraph stays in the page, but empty, ready to announce the first one.
  const latest = messages.findLast(({ senderId }) => senderId !== ownId);
  return (
    <p role="status" className="visually-hidden">
      {latest && `${latest.senderName}: ${latest.text || 'изображение'}`}
    </p>
  );
}

/**
 * Reads the whole state and so renders again at any change of it. The field's ref belongs to the
 * parent, which focuses the field when the panel opens.
 */
function Draft({ chat, field }: { chat: ChatSession; field: RefObject<HTMLTextAreaElement | null> }) {
  const { text, file, sending, sendError } = useStore(chat.state);
  const chooser = useRef<HTMLInputElement>(null);
  // Gives the focus back to the field after sending, unless the user has moved on. Focus on the
  // body counts as lost, as when a focused button becomes disabled. Focus on a control outside the
  // form, such as the close button, is left alone.
  const submit = async () => {
    await chat.send();
    const { activeElement } = document;
    const isElsewhere = activeElement !== document.body && !field.current?.form?.contains(activeElement);
    if (!isElsewhere) field.current?.focus();
  };
  const submitByKey = (event: KeyboardEvent) => {
    // While text is being composed with an input method, Enter confirms the suggestion and must
    // not send. Shift+Enter keeps its usual effect and adds a line.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    void submit();
  };
  return (
    <form
      className={styles.draft}
      aria-label="Отправить в чат встречи"
      onSubmit={(event) => {
        // The browser would otherwise submit the form itself and load a new page.
        event.preventDefault();
        void submit();
      }}
    >
      {file && <PickedImage file={file} sending={sending} onRemove={() => chat.removeImage()} />}
      {file && sending && <ProgressBar label="Отправка сообщения" value={null} />}
      <TextArea
        ref={field}
        label="Сообщение"
        hidesLabel
        placeholder="Сообщение"
        rows={2}
        maxLength={LONGEST_TEXT}
        value={text}
        readOnly={sending}
        aria-describedby="meeting-chat-help"
        onChange={(value) => chat.setText(value)}
        onKeyDown={submitByKey}
        onPaste={(event) => {
          // Pasted text without an image takes the browser's usual path. If the clipboard holds
          // both, only the image is used. Every image type is passed on, not just those in
          // CHAT_IMAGE_TYPES.
          const image = [...event.clipboardData.files].find(({ type }) => type.startsWith('image/'));
          if (!image) return;
          event.preventDefault();
          chat.pickImage(image);
        }}
      />
      <small id="meeting-chat-help">
        JPG, PNG, WebP до 5 МБ. Можно вставить или перетащить. Shift+Enter — новая строка.
      </small>
      {sendError && <Notice tone="error" title={sendError} />}
      <div className={styles.actions}>
        <FileChooser
          ref={chooser}
          aria-label="Изображение для встречи"
          accept={CHAT_IMAGE_TYPES.join()}
          onChoose={([image]) => chat.pickImage(image)}
        />
        <Button small disabled={sending} onClick={() => chooser.current?.click()}>
          <Image size={16} aria-hidden="true" />
          Изображение
        </Button>
        <Button type="submit" small look="primary" busy={sending} disabled={!text.trim() && !file}>
          {chat.canRetry ? 'Повторить' : 'Отправить'}
        </Button>
      </div>
    </form>
  );
}

interface PickedImageProps {
  file: File;
  sending: boolean;
  onRemove: () => void;
}

function PickedImage({ file, sending, onRemove }: PickedImageProps) {
  // As long as there is no URL, the card is shown without a picture.
  const preview = useFileObjectUrl(file);
  return (
    <FileCard
      name={file.name}
      detail={sending ? 'Отправка и обработка…' : formatMaterialSize(file.size)}
      icon={preview && <img src={preview} alt="Выбранное изображение" className={styles.preview} />}
    >
      <Button look="icon" small aria-label="Убрать изображение" disabled={sending} onClick={onRemove}>
        <X size={16} aria-hidden="true" />
      </Button>
    </FileCard>
  );
}
