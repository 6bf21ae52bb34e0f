import { Upload } from 'lucide-react';
import { type DragEvent, type ReactNode, useRef, useState } from 'react';
import { useOfflineMode } from '../../core/offline-context';
import { useChats } from '../chats';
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
  /** Entering a child comes before leaving its parent. */
  const depth = useRef(0);

  const accepts = ({ dataTransfer }: DragEvent): boolean => {
    if (isSavedOnly) return false;
    const mode = list.state.getState().chatCryptoModes[chatId];
    const { state, isShown } = composer({ chatId });
    const { editingMessageId, sending } = state.getState();
    const isReady = mode === 'legacy_plain' || mode === 'e2ee_required';
    return (
      isReady && isShown && editingMessageId === null && !sending && dataTransfer.types.includes('Files')
    );
  };
  const end = () => {
    depth.current = 0;
    setOver(false);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the same is done with the button for files
    <div
      className={className}
      onDragEnter={(event) => {
        if (!accepts(event)) return;
        depth.current += 1;
        setOver(true);
      }}
      onDragOver={(event) => {
        if (!accepts(event)) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = 'copy';
      }}
      onDragLeave={() => {
        depth.current -= 1;
        if (depth.current <= 0) end();
      }}
      onDrop={(event) => {
        end();
        if (!accepts(event)) return;
        event.preventDefault();
        composer({ chatId }).addFiles([...event.dataTransfer.files]);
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
