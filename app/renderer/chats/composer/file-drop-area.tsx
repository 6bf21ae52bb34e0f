/*
 * Wraps a chat's content in an area that hands dropped files to that chat's composer and shows an
 * overlay while they are held over it. Entering, hovering and dropping all go through `accepts`,
 * which reads the stores at that moment, so a change during the drag counts. Leaving and dropping
 * clear the overlay, as do window listeners that exist only while it shows.
 */
import { Upload } from 'lucide-react';
import { type DragEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { useOfflineMode } from '../../core/offline-context';
import { useChats } from '../chats';
import { filesOf } from './attachments/sortable-files';
import styles from './file-drop-area.module.css';

interface FileDropAreaProps {
  chatId: string;
  className: string | undefined;
  children: ReactNode;
}

/** Accepts files dropped anywhere on a chat. */
export function FileDropArea({ chatId, className, children }: FileDropAreaProps) {
  const { composer, list } = useChats();
  const isSavedOnly = useOfflineMode() === 'saved';
  const [isOver, setOver] = useState(false);
  const area = useRef<HTMLDivElement>(null);

  // What lay under the file may have disappeared, and then nothing reports that the file has left.
  useEffect(() => {
    if (!isOver) return;
    const look = ({ type, target }: Event) => {
      // The pointer itself doesn't move during a drag.
      if (type === 'pointermove' || !area.current?.contains(target as Node)) setOver(false);
    };
    const end = new AbortController();
    // The controller itself serves as the options: `addEventListener` reads its `signal`, so one
    // `abort` removes both listeners.
    for (const type of ['dragover', 'pointermove']) window.addEventListener(type, look, end);
    return () => end.abort();
  }, [isOver]);

  const accepts = ({ dataTransfer }: DragEvent): boolean => {
    if (isSavedOnly) return false;
    const mode = list.state.getState().chatCryptoModes[chatId];
    const { state, isShown } = composer({ chatId });
    const { editingMessageId, sending } = state.getState();
    // A chat whose mode isn't known yet has `undefined` here and takes no files.
    const isReady = mode === 'legacy_plain' || mode === 'e2ee_required';
    return (
      isReady && isShown && editingMessageId === null && !sending && dataTransfer.types.includes('Files')
    );
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the same is done with the button for files
    <div
      ref={area}
      className={className}
      onDragEnter={(event) => {
        if (accepts(event)) setOver(true);
      }}
      onDragOver={(event) => {
        if (!accepts(event)) return;
        // Without this the browser doesn't allow a drop here.
        event.preventDefault();
        event.dataTransfer.dropEffect = 'copy';
      }}
      onDragLeave={({ currentTarget, relatedTarget }) => {
        // Moving onto a child also fires this event, but then `relatedTarget` is inside. For null
        // `contains` gives false, which clears the overlay.
        if (!currentTarget.contains(relatedTarget as Node | null)) setOver(false);
      }}
      onDrop={(event) => {
        setOver(false);
        if (!accepts(event)) return;
        // Otherwise the browser may open the file itself.
        event.preventDefault();
        composer({ chatId }).addFiles(filesOf(event.dataTransfer));
      }}
    >
      {children}
      {isOver && (
        <div className={styles.overlay}>
          <Upload size={32} aria-hidden="true" />
          <b>Отпустите, чтобы прикрепить</b>
          <span>Изображения откроются в окне предпросмотра</span>
        </div>
      )}
    </div>
  );
}
