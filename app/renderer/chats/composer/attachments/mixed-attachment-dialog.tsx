/*
 * Lets the user look through the chosen files, reorder, remove or add some, write a caption and
 * send them. Files and caption live in the composer's store: changes go to the composer and come
 * back as new state, while the send-as-file choice, the dragged file and the measured sizes stay
 * in the components. The dialog, its form and the drag area share one ref, isDragging, set when a
 * drag starts and cleared just after it ends, so that closing and sending are refused in between.
 */
import {
  type Announcements,
  type CollisionDetection,
  closestCenter,
  DndContext,
  DragOverlay,
  type KeyboardCoordinateGetter,
  KeyboardSensor,
  MouseSensor,
  type ScreenReaderInstructions,
  TouchSensor,
  useSensor,
  useSensors,
} from '@dnd-kit/core';
import { SortableContext } from '@dnd-kit/sortable';
import { Plus } from 'lucide-react';
import { type ClipboardEvent, type DragEvent, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { AdaptiveImageAlbum } from '../../../attachments/album/adaptive-image-album';
import { attachmentKindIcon } from '../../../attachments/attachment-kind-icon';
import { fileSizes, type Size } from '../../../attachments/media-sizes';
import { isImageMimeType } from '../../../content/media-files';
import type { MentionContext } from '../../../content/mention-typing';
import { formatMaterialSize } from '../../../content/shared-material';
import { MessageLinkPreview } from '../../../messages/link-preview/message-link-preview';
import { Button } from '../../../ui/button';
import { CheckField } from '../../../ui/check-field';
import { Dialog, DialogContent, DialogHeader } from '../../../ui/dialog';
import { FileCard } from '../../../ui/file-card';
import { FileChooser } from '../../../ui/file-chooser';
import { hasScreenKeyboard } from '../../../ui/phone-layout';
import type { Composer } from '../composer';
import { useComposerLinkPreview } from '../composer-link-preview';
import { ComposerTextarea } from '../editor/composer-textarea';
import { useMassMentionQuestion } from '../mass-mention-question';
import { AttachmentError } from './attachment-error';
import styles from './mixed-attachment-dialog.module.css';
import {
  type RowActions,
  SortableAudioRow,
  SortableFileRow,
  SortableMediaPreview,
} from './sortable-attachment';
import {
  type FileGroup,
  filesFromClipboard,
  filesOf,
  movedFiles,
  type SortableFile,
  sortableFiles,
} from './sortable-files';

/**
 * Tells the file chooser what to offer. Dropped and pasted files are not compared with it here.
 */
export const ATTACHMENT_PICKER_ACCEPT =
  'image/*,video/*,audio/*,application/pdf,application/zip,application/x-tar,application/x-7z-compressed,.doc,.docx,.xls,.xlsx,.txt,.csv,.json';

/** Of a tile's buttons, with their distance from its edges. */
const CONTROLS_SIZE = 76;

const GROUP_LABELS: Record<FileGroup, string> = {
  media: 'Медиафайлы',
  audio: 'Аудиофайлы',
  document: 'Документы',
};

const INSTRUCTIONS: ScreenReaderInstructions = {
  draggable: 'Нажмите пробел, чтобы взять файл, стрелки, чтобы переместить его, и пробел, чтобы оставить.',
};

interface MixedAttachmentDialogProps {
  composer: Composer;
  /** The links must not be sent to the service. */
  protectedContent: boolean;
  /** Given in a community's channel, whose members a caption may mention. */
  community?: MentionContext | undefined;
  /** Of the chat, where the user writes on afterwards. */
  textField: () => HTMLElement | null | undefined;
  /** Given while a protected message is being sent and can still be cancelled. */
  onCancelPending?: (() => void) | undefined;
}

/** Shows the chosen files before they are sent. Open while the composer has files. */
export function MixedAttachmentDialog({ composer, textField, ...props }: MixedAttachmentDialogProps) {
  // Open follows from the number of files, so the dialog closes when the composer's list becomes
  // empty, not when closing is asked for.
  const { composerFiles, sending } = useStore(composer.state);
  const isDragging = useRef(false);
  const box = useRef<HTMLDivElement>(null);
  return (
    <Dialog
      open={composerFiles.length > 0}
      onOpenChange={(open) => {
        // A refused request changes nothing, as the files are still there. During a drag, Escape
        // belongs to the drag and cancels it.
        if (!open && !sending && !isDragging.current) composer.closeAttachments();
      }}
    >
      <DialogContent
        ref={box}
        className={styles.dialog}
        mobilePresentation="full-height"
        initialFocus={() => box.current?.querySelector('textarea')}
        finalFocus={() => {
          // Focus on the body or inside the dialog means that the user has not moved on, and only
          // then is it placed. With a screen keyboard the text field is not asked for, since
          // focusing it would bring the keyboard up.
          const { activeElement } = document;
          // While the dialog fades out, the user may have gone on elsewhere.
          if (activeElement !== document.body && !box.current?.contains(activeElement)) return false;
          // On the button that chose the files, the next space would choose more.
          return hasScreenKeyboard() || textField();
        }}
        showCloseButton={!sending}
        onKeyDown={(event) => {
          // The dialog would swallow the arrow keys that move a file.
          if (isDragging.current) event.preventBaseUIHandler();
        }}
      >
        <DialogHeader title="Вложения">
          Проверьте файлы, порядок и общую подпись перед отправкой.
        </DialogHeader>
        <DialogFiles composer={composer} isDragging={isDragging} {...props} />
      </DialogContent>
    </Dialog>
  );
}

/**
 * Only the outer dialog needs textField, to place the focus on closing.
 */
interface DialogFilesProps extends Omit<MixedAttachmentDialogProps, 'textField'> {
  /**
   * Written by the drag area and read in event handlers. As a ref it gives them the current value
   * without another render.
   */
  isDragging: React.RefObject<boolean>;
}

function DialogFiles({
  composer,
  protectedContent,
  community,
  onCancelPending,
  isDragging,
}: DialogFilesProps) {
  const { ask, question } = useMassMentionQuestion(composer, community);
  const { composerFiles, sending, ...written } = useStore(composer.state);
  const { attachmentCaption, attachmentDismissedUrls } = written;
  // Holds for the whole batch: pictures, videos and sounds are then listed as plain rows, and the
  // value goes along to sendAttachments.
  const [sendAsFile, setSendAsFile] = useState(false);
  const [isDropTarget, setDropTarget] = useState(false);
  const picker = useRef<HTMLInputElement>(null);
  const preview = useComposerLinkPreview(attachmentCaption, 'markdown');
  // Runs at each render, so a file must get the same sortableId each time: row keys, the dragged
  // file and the measured sizes are all looked up by it.
  const items = sortableFiles(composerFiles);

  // The picker, drops and pastes all end here, so one check keeps files out while sending. The
  // drop handler does not check it itself, because it must cancel the event in any case or the
  // browser would open the file.
  const add = (files: readonly File[]) => {
    if (!sending && files.length > 0) composer.addFiles(files);
  };
  // Reached both from the form's submit button and from Enter in the caption. The sending is
  // handed to ask as a callback, so that hook decides when it runs.
  const submit = () => {
    if (!sending && !isDragging.current) ask(() => composer.sendAttachments(sendAsFile));
  };
  // The chat behind the dialog also accepts dropped files.
  const keep = (event: DragEvent) => event.stopPropagation();
  // React events bubble along the component tree, so they would reach the chat even if the
  // dialog's elements were placed elsewhere in the page.
  const drop = {
    onDragEnter: keep,
    onDragOver(event: DragEvent) {
      keep(event);
      // The files themselves cannot be read until the drop, only their type can. Text dragged into
      // the caption lacks it and keeps its usual behaviour.
      if (!event.dataTransfer.types.includes('Files')) return;
      // Without this the browser would not allow a drop here.
      event.preventDefault();
      event.dataTransfer.dropEffect = 'copy';
      setDropTarget(true);
    },
    onDragLeave(event: DragEvent) {
      keep(event);
      // Moving from one child to another also fires this event, but then relatedTarget is still
      // inside the form and the hint stays. It is null when the pointer leaves the window, which
      // counts as outside.
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setDropTarget(false);
    },
    onDrop(event: DragEvent) {
      keep(event);
      setDropTarget(false);
      // Dropped text has no files and is left to the browser, which can put it into the caption.
      if (event.dataTransfer.files.length === 0) return;
      event.preventDefault();
      add(filesOf(event.dataTransfer));
    },
    onPaste(event: ClipboardEvent) {
      const files = filesFromClipboard(event.clipboardData);
      // Ordinary text is not cancelled, so it is pasted into the caption as usual.
      if (files.length === 0) return;
      event.preventDefault();
      add(files);
    },
  };

  return (
    <form
      className={styles.form}
      data-drop-target={isDropTarget || undefined}
      onSubmit={(event) => {
        // The browser would otherwise submit the form itself and load a page.
        event.preventDefault();
        submit();
      }}
      {...drop}
    >
      <AttachmentError composer={composer} />
      <SortableGroups
        items={items}
        sendAsFile={sendAsFile}
        isLocked={sending}
        isDragging={isDragging}
        onChange={(files) => composer.changeFiles(files)}
      />
      <div className={styles.options}>
        <CheckField checked={sendAsFile} disabled={sending} onChange={setSendAsFile}>
          Отправить как файл
        </CheckField>
        {onCancelPending ? (
          // Below, it would push "Отправить" away, and whoever presses that again would cancel.
          <Button small look="quiet" onClick={onCancelPending}>
            Отменить незавершённую отправку
          </Button>
        ) : (
          <Button small look="quiet" disabled={sending} onClick={() => picker.current?.click()}>
            <Plus aria-hidden="true" />
            Загрузить ещё
          </Button>
        )}
        <FileChooser ref={picker} multiple accept={ATTACHMENT_PICKER_ACCEPT} onChoose={add} />
      </div>
      {preview?.url && (
        <MessageLinkPreview
          text={preview.text}
          contentFormat="markdown"
          protectedContent={protectedContent}
          disabled={attachmentDismissedUrls.includes(preview.url)}
          onDismiss={(url) => composer.changeCaption(attachmentCaption, [...attachmentDismissedUrls, url])}
        />
      )}
      <div className={styles.send}>
        <div className={styles.caption}>
          <ComposerTextarea
            aria-label="Подпись"
            value={attachmentCaption}
            readOnly={sending}
            onChange={(text) => composer.changeCaption(text, attachmentDismissedUrls)}
            onKeyDown={(event) => {
              // Shift+Enter starts a new line, plain Enter sends. The latter is cancelled even
              // when submit refuses, so it adds no line during sending or a drag.
              if (event.key !== 'Enter' || event.shiftKey) return;
              event.preventDefault();
              submit();
            }}
          />
        </div>
        <Button type="submit" look="primary" busy={sending}>
          {sending ? 'Отправляется…' : 'Отправить'}
        </Button>
      </div>
      {question}
      {isDropTarget && <p className={styles.hint}>Отпустите файлы, чтобы добавить их к выбранным</p>}
    </form>
  );
}

/** Files change places only within their group. */
const closestOfGroup: CollisionDetection = ({ active, droppableContainers, ...rest }) =>
  closestCenter({
    ...rest,
    active,
    droppableContainers: droppableContainers.filter(
      ({ data }) => data.current?.['group'] === active.data.current?.['group'],
    ),
  });

/**
 * Looked up by event.code. Left and up both mean one file earlier, right and down one later; for
 * other keys the result is undefined, which neighbourInGroup takes as no move.
 */
const STEPS: Readonly<Record<string, 1 | -1>> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 };

/** Moves through the files in their order, not by their position in the album. */
const neighbourInGroup: KeyboardCoordinateGetter = (event, { active, context }) => {
  // Here over is the place the drag has reached so far, and collisionRect is the dragged file's
  // present rectangle.
  const { over, collisionRect, droppableRects } = context;
  const step = STEPS[event.code];
  // useSortable adds this data. The items are the ids in the SortableContext around the dragged
  // file, so a step cannot lead out of its group.
  const items = context.active?.data.current?.['sortable']?.items as string[] | undefined;
  // Counts from the place reached so far, or from the dragged file if there is none. With items a,
  // b, c and the drag over b, ArrowRight looks up index 2 and finds c; over c it looks up index 3,
  // finds nothing, and the file stays put. ArrowLeft over a looks up -1 with the same result.
  const target = step && items?.[items.indexOf(String(over?.id ?? active)) + step];
  const place = target ? droppableRects.get(target) : undefined;
  if (!step || !place || !collisionRect) return undefined;
  event.preventDefault();
  // Centres the dragged rectangle on the target, so that closestCenter picks that target. With a
  // target at left 200, 100 wide, and a dragged file 60 wide, x is 200 + (100 - 60) / 2 = 220.
  return {
    x: place.left + (place.width - collisionRect.width) / 2,
    y: place.top + (place.height - collisionRect.height) / 2,
  };
};

interface SortableGroupsProps {
  items: readonly SortableFile[];
  sendAsFile: boolean;
  isLocked: boolean;
  isDragging: React.RefObject<boolean>;
  /**
   * Takes the complete list of files in its new order, not only those of the group that changed.
   */
  onChange: (files: readonly File[]) => void;
}

/**
 * One drag area spans all groups, while each group has its own SortableContext. Media form an
 * album, or rows like the others when sent as files. The card in the overlay follows the pointer.
 */
function SortableGroups({ items, sendAsFile, isLocked, isDragging, onChange }: SortableGroupsProps) {
  const [draggedId, setDraggedId] = useState<string | null>(null);
  // By sortableId, filled in as previews load. Until then a tile goes to the album without a size.
  const [sizes, setSizes] = useState<Readonly<Record<string, Size>>>({});
  // A mouse must travel 6 pixels before a drag starts, so a plain click stays a click. A finger
  // must rest for 180 ms without moving more than 5 pixels, so a swipe still scrolls.
  const sensors = useSensors(
    useSensor(MouseSensor, { activationConstraint: { distance: 6 } }),
    useSensor(TouchSensor, { activationConstraint: { delay: 180, tolerance: 5 } }),
    useSensor(KeyboardSensor, { coordinateGetter: neighbourInGroup }),
  );
  // Undefined when nothing is dragged or the file has left the list meanwhile; the overlay is then
  // empty.
  const dragged = items.find(({ sortableId }) => sortableId === draggedId)?.file;
  const nameOf = (id: string | number) =>
    items.find(({ sortableId }) => sortableId === id)?.file.name ?? 'Файл';
  // Replace the library's English messages for screen readers. Where onDragOver gives undefined,
  // nothing is announced.
  const announcements: Announcements = {
    onDragStart: ({ active }) => `Взят файл ${nameOf(active.id)}`,
    onDragOver: ({ over }) => (over ? `На месте файла ${nameOf(over.id)}` : undefined),
    onDragEnd: ({ active }) => `Файл ${nameOf(active.id)} оставлен`,
    onDragCancel: ({ active }) => `Файл ${nameOf(active.id)} остался на своём месте`,
  };

  // Serves both drop and cancel. If one way of ending a drag skipped it, isDragging would stay
  // true and the dialog could neither be closed nor send.
  const end = () => {
    setDraggedId(null);
    // The key that ended the drag must not close the dialog as well.
    setTimeout(() => {
      isDragging.current = false;
    });
  };
  const groupItems = (group: FileGroup) => items.filter((item) => item.group === group);
  const rowOf = (item: SortableFile, group: readonly SortableFile[]) => {
    const position = group.indexOf(item);
    const move = (by: number) => {
      // Beyond either end there is no neighbour, so nothing changes. The position counts within
      // the group, but movedFiles gets the whole list and two ids, because files of other groups
      // may lie between the two.
      const neighbour = group[position + by];
      const files = neighbour && movedFiles(items, item.sortableId, neighbour.sortableId);
      if (files) onChange(files);
    };
    const actions: RowActions = {
      item,
      position,
      total: group.length,
      isLocked,
      onMove: move,
      // Compares the items themselves, so of two files with the same name only the chosen one
      // goes.
      onRemove: () => onChange(items.filter((other) => other !== item).map(({ file }) => file)),
    };
    return actions;
  };
  const listOf = (group: FileGroup, label: string) => {
    const members = groupItems(group);
    // Sounds get a player only while they are sent as sounds; as files they look like documents.
    const Row = group === 'audio' && !sendAsFile ? SortableAudioRow : SortableFileRow;
    if (members.length === 0) return null;
    return (
      <SortableContext
        key={group}
        id={`file-group-${group}`}
        items={members.map(({ sortableId }) => sortableId)}
      >
        {sendAsFile && <h3 className={styles.group}>{label}</h3>}
        <ul className={styles.rows} aria-label={label}>
          {members.map((item) => (
            <Row key={item.sortableId} {...rowOf(item, members)} />
          ))}
        </ul>
      </SortableContext>
    );
  };

  const media = groupItems('media');
  // The album needs an id on each item. Spreading a size that is not yet known adds nothing.
  const album = media.map((item) => ({ ...item, id: item.sortableId, ...sizes[item.sortableId] }));
  // True only for a picture that is the sole file. A lone video, or a picture beside a document,
  // is still shown in the album.
  const isSinglePicture = items.length === 1 && media.length === 1 && isImageMimeType(items[0]!.file.type);
  const measured =
    ({ sortableId: id, file }: SortableFile) =>
    (size: Size) => {
      // Keeps the size with the file outside this component's state; setSizes is what makes the
      // album lay itself out again.
      fileSizes.set(file, size);
      // Returning the same object for an unchanged size lets React skip the render when a preview
      // loads again.
      setSizes((all) =>
        all[id]?.width === size.width && all[id].height === size.height ? all : { ...all, [id]: size },
      );
    };
  return (
    <DndContext
      sensors={sensors}
      collisionDetection={closestOfGroup}
      autoScroll={{ threshold: { x: 0.15, y: 0.15 }, acceleration: 12 }}
      accessibility={{ announcements, screenReaderInstructions: INSTRUCTIONS }}
      onDragStart={({ active }) => {
        isDragging.current = true;
        // The library's ids may be numbers, while sortableId is compared strictly as a string.
        setDraggedId(String(active.id));
      }}
      onDragCancel={end}
      onDragEnd={({ active, over }) => {
        end();
        // Without a place under the drop, or without a new order from movedFiles, the composer is
        // left alone.
        const files = over && movedFiles(items, String(active.id), String(over.id));
        if (files) onChange(files);
      }}
    >
      <div className={styles.files}>
        {!sendAsFile && media.length > 0 && (
          <SortableContext id="media-group" items={media.map(({ sortableId }) => sortableId)}>
            {isSinglePicture ? (
              <div className={styles.single}>
                <SortableMediaPreview fit="contain" {...rowOf(media[0]!, media)} />
              </div>
            ) : (
              <AdaptiveImageAlbum
                items={album}
                maxWidth={560}
                maxHeight={480}
                minTileSize={CONTROLS_SIZE}
                animateLayout={false}
                ariaLabel="Предпросмотр медиагалереи"
                renderTile={(item, index) => (
                  <SortableMediaPreview
                    fit="cover"
                    onNaturalSize={measured(item)}
                    {...rowOf(media[index]!, media)}
                  />
                )}
              />
            )}
          </SortableContext>
        )}
        {sendAsFile && listOf('media', GROUP_LABELS.media)}
        {listOf('audio', sendAsFile ? GROUP_LABELS.audio : 'Аудиовложения')}
        {listOf('document', GROUP_LABELS.document)}
      </div>
      <DragOverlay dropAnimation={null}>
        {dragged && (
          <div className={styles.dragged}>
            <FileCard
              name={dragged.name}
              detail={formatMaterialSize(dragged.size)}
              icon={attachmentKindIcon(dragged)}
            />
          </div>
        )}
      </DragOverlay>
    </DndContext>
  );
}
