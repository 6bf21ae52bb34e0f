/*
 * Shows what was shared in one chat in a dialog with a tab for each kind. While mounted, the
 * content keeps the chat's ChatMaterials open and tells it which category to load; the panel draws
 * whatever that store holds. Items pass through derived lists on their way: first with the
 * authors' current names, then without links and missing files, then only those meant for the
 * media viewer. Every tile and card has a button that closes the dialog and jumps to the message
 * the item came from.
 */
import type { SharedContentCategory } from '@nadri/shared/chat/message-content';
import {
  Download,
  FileText,
  Image,
  Link2,
  MessageSquareText,
  Music,
  SquareArrowOutUpRight,
  Video,
} from 'lucide-react';
import {
  type PointerEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { useStore } from 'zustand';
import { ImageTile } from '../../attachments/album/attachment-album';
import { MessageAttachments } from '../../attachments/message-attachments';
import { useAttachmentSaving } from '../../attachments/use-attachment-saving';
import { VideoAttachment } from '../../attachments/video/video-attachment';
import { MediaViewerHost, useOpenMedia } from '../../attachments/viewer/media-viewer-host';
import { toViewerMedia, type ViewerMediaItem } from '../../attachments/viewer/viewer-media';
import { shownFileName } from '../../content/file-name';
import type { SharedContentItem } from '../../content/local-content';
import { formatMediaDuration, isImageMimeType } from '../../content/media-files';
import { isSharedLinkItem, materialDateFormat } from '../../content/shared-material';
import { useAction } from '../../core/forms/use-action';
import { useOpenLink } from '../../core/use-open-link';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogHeader } from '../../ui/dialog';
import { EmptyState } from '../../ui/empty-state';
import { FileCard } from '../../ui/file-card';
import { MODAL_GESTURE_BOUNDARY } from '../../ui/gesture-boundary';
import { Notice } from '../../ui/notice';
import { Skeleton } from '../../ui/skeleton';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '../../ui/tabs';
import { useEdgeBackGesture } from '../../ui/use-edge-back-gesture';
import { useChats } from '../chats';
import type { ChatMaterials } from './chat-materials';
import styles from './chat-materials-dialog.module.css';

/**
 * The second part is for low, wide windows: 844 × 390 is compact although wider than 600, while
 * 1000 × 390 is not.
 */
const COMPACT_LAYOUT = '(max-width: 600px), (max-height: 479px) and (max-width: 900px)';
/** So near the last item the viewer asks for more. */
const LOAD_AHEAD = 3;

/**
 * The order here is the order of the tabs. The check against Record makes a category without an
 * entry a type error, so the lookups by category below always find one.
 */
const TABS = {
  photos: {
    label: 'Фото',
    icon: Image,
    empty: ['Пока нет фото', 'Изображения из сообщений появятся здесь.'],
  },
  videos: { label: 'Видео', icon: Video, empty: ['Пока нет видео', 'Видео из сообщений появятся здесь.'] },
  audio: {
    label: 'Аудио',
    icon: Music,
    empty: ['Пока нет аудио', 'Аудиозаписи из сообщений появятся здесь.'],
  },
  files: {
    label: 'Файлы',
    icon: FileText,
    empty: ['Пока нет файлов', 'Отправленные документы и другие файлы появятся здесь.'],
  },
  links: {
    label: 'Ссылки',
    icon: Link2,
    empty: ['Пока нет ссылок', 'Ссылки из текста сообщений появятся здесь.'],
  },
} as const satisfies Record<SharedContentCategory, unknown>;

/**
 * Object.keys gives plain strings, and the cast holds as long as TABS has no keys but the
 * categories.
 */
const CATEGORIES = Object.keys(TABS) as SharedContentCategory[];

interface ChatMaterialsDialogProps {
  chatId: string;
  chatTitle: string;
  /** By user id: protected messages contain none. */
  names: ReadonlyMap<string, string>;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onJumpToMessage: (messageId: string) => void;
}

/** Everything that was shared in a chat, by kind. */
export function ChatMaterialsDialog(props: ChatMaterialsDialogProps) {
  const { chatId, chatTitle, names, open, onOpenChange, onJumpToMessage } = props;
  // Kept above Materials, which is mounted anew for each chat by its key; the chosen tab thus
  // outlives a change of chat. A ref is enough, since nothing is drawn from it here.
  const lastCategory = useRef<SharedContentCategory>('photos');
  // The handler for a press is taken out because it must pass the check below first; the other
  // handlers go to the dialog as they are.
  const { onPointerDown, ...backGesture } = useEdgeBackGesture({
    enabled: open && window.matchMedia(COMPACT_LAYOUT).matches,
    onBack: () => onOpenChange(false),
    surface: (handler) => handler,
    respectModalGestureBoundary: false,
  });
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent
        className={styles.dialog}
        mobilePresentation="full-height"
        onPointerDown={(event: PointerEvent<HTMLDivElement>) => {
          // Not for the viewer, which is opened from within.
          const boundary = (event.target as Element).closest(`[${MODAL_GESTURE_BOUNDARY}]`);
          // The nearest marked element around the press must be this dialog. React passes events
          // from portals up the component tree, so a press in a layer opened from within arrives
          // here too, but finds that layer's own mark first and starts no gesture.
          if (boundary === event.currentTarget) onPointerDown(event);
        }}
        {...backGesture}
      >
        <DialogHeader title={<span className={styles.title}>Материалы: {chatTitle}</span>}>
          Фото, видео, аудио, файлы и ссылки из сообщений этого чата.
        </DialogHeader>
        <Materials
          key={chatId}
          chatId={chatId}
          names={names}
          lastCategory={lastCategory}
          onJump={(messageId) => {
            onOpenChange(false);
            onJumpToMessage(messageId);
          }}
        />
      </DialogContent>
    </Dialog>
  );
}

/**
 * All that the panel needs except the store, which Materials gets by itself from the chat's id.
 */
interface MaterialsProps extends Omit<PanelProps, 'materials'> {
  chatId: string;
  /** The dialog opens where it was left. */
  lastCategory: RefObject<SharedContentCategory>;
}

function Materials({ chatId, lastCategory, ...panel }: MaterialsProps) {
  const chats = useChats();
  // Runs once for each mount, so the store would stay that of the former chat if the key by chatId
  // were dropped. The category is set before the first render reads it and before open() loads,
  // hence the first request is already for the remembered tab. Going through show() would start a
  // load here, during rendering, whenever the category differs.
  const [materials] = useState(() => {
    const opened = chats.materials(chatId);
    opened.state.setState({ category: lastCategory.current });
    return opened;
  });
  // open() returns the function that ends the following, and the effect hands it to React as its
  // cleanup. Closing or changing the chat thus unsubscribes and drops answers that are still on
  // their way.
  useEffect(() => materials.open(), [materials]);
  const category = useStore(materials.state, (state) => state.category);
  return (
    <Tabs
      className={styles.tabs}
      value={category}
      onValueChange={(value) => {
        // Written at once with the change, so that the next mount starts with this tab.
        lastCategory.current = value as SharedContentCategory;
        materials.show(lastCategory.current);
      }}
    >
      <TabsList>
        {CATEGORIES.map((name) => {
          const { label, icon: Icon } = TABS[name];
          return (
            <TabsTrigger key={name} value={name}>
              <Icon size={16} aria-hidden="true" />
              {label}
            </TabsTrigger>
          );
        })}
      </TabsList>
      <TabsContent key={category} value={category} className={styles.panel}>
        <MaterialsPanel materials={materials} {...panel} />
      </TabsContent>
    </Tabs>
  );
}

/**
 * Links are the members of the union with a domain; what remains are files with a type, a name and
 * a mime type.
 */
type SharedAttachment = Exclude<SharedContentItem, { domain: string }>;

interface PanelProps {
  materials: ChatMaterials;
  names: ReadonlyMap<string, string>;
  onJump: (messageId: string) => void;
}

/**
 * Draws the current category from the store. Notices stand above the items instead of replacing
 * them, so a failed refresh or link leaves the loaded ones in view.
 */
function MaterialsPanel({ materials, names, onJump }: PanelProps) {
  const { category, items: unnamed, loading, loadingMore, hasMore, error } = useStore(materials.state);
  // The name from the map wins, and the item's own is used only for an author the map lacks. The
  // memo keeps the array the same between renders, or the two lists below would be computed anew
  // each time.
  const items = useMemo(
    () =>
      unnamed.map((item) => ({
        ...item,
        authorDisplayName: names.get(item.authorId) ?? item.authorDisplayName,
      })),
    [unnamed, names],
  );
  // Files marked as missing are left out, so this list can be shorter than what was loaded.
  const attachments = useMemo(
    () => items.filter((item): item is SharedAttachment => !isSharedLinkItem(item) && !item.missingAt),
    [items],
  );
  // Under photos only images go to the viewer, under the other tabs only what is not an image. A
  // photo whose mime type isImageMimeType refuses is therefore absent here but still among the
  // attachments, and SharedImageTile relies on that difference.
  const viewerMedia = useMemo(() => {
    const isImage = category === 'photos';
    return attachments.filter(({ mimeType }) => isImageMimeType(mimeType) === isImage).map(toViewerMedia);
  }, [attachments, category]);
  const openLink = useOpenLink();
  // One action for all links of the panel: its error is shown in a single notice above them, and
  // the user can close it.
  const opening = useAction();
  const { icon: Icon, empty } = TABS[category];
  // Counted after the filter: a page of 30 photos that are all missing is empty. If the chat has
  // more, the empty state is still held back and the button for the next page is offered instead.
  const isEmpty = category === 'links' ? items.length === 0 : attachments.length === 0;

  return (
    <MediaViewerHost
      items={viewerMedia}
      inPage={category === 'photos'}
      onShown={(index) => {
        // With 30 items the viewer asks at index 27, 28 and 29; with three or fewer, at any.
        // Repeated calls do no harm, since loadMore() returns at once while a page is loading or
        // when none is left.
        if (index >= viewerMedia.length - LOAD_AHEAD) void materials.loadMore();
      }}
    >
      {error && (
        <Notice tone="error" title="Не удалось обновить материалы" onRetry={() => void materials.refresh()}>
          {error}
        </Notice>
      )}
      {opening.error && (
        <Notice tone="error" title="Не удалось открыть ссылку" onClose={opening.clearError}>
          {opening.error}
        </Notice>
      )}
      {loading && (
        <div className={styles.photos} role="status" aria-label="Загрузка материалов">
          {Array.from({ length: 6 }, (_, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: all squares are alike
            <Skeleton key={index} shape="block" className={styles.square} />
          ))}
        </div>
      )}
      {!loading && isEmpty && !error && !hasMore && (
        <EmptyState icon={<Icon />} title={empty[0]}>
          {empty[1]}
        </EmptyState>
      )}
      {category === 'photos' && !isEmpty && (
        <ul className={styles.photos}>
          {attachments.map((item) => (
            <SharedImageTile key={keyOf(item)} item={item} viewerMedia={viewerMedia} onJump={onJump} />
          ))}
        </ul>
      )}
      {category === 'videos' && !isEmpty && (
        <ul className={styles.videos}>
          {attachments.map((item) => (
            <SharedCard
              key={keyOf(item)}
              item={item}
              detail={item.duration ? formatMediaDuration(item.duration) : undefined}
              title={shownFileName(item.originalName)}
              onJump={onJump}
            >
              <VideoAttachment attachment={item} fit="width" viewerMedia={viewerMedia} />
            </SharedCard>
          ))}
        </ul>
      )}
      {(category === 'audio' || category === 'files') && !isEmpty && (
        <ul className={styles.rows}>
          {attachments.map((item) => (
            <SharedCard key={keyOf(item)} item={item} detail={audioDetail(item)} onJump={onJump}>
              <MessageAttachments attachments={[item]} messageId={item.messageId} own={false} />
            </SharedCard>
          ))}
        </ul>
      )}
      {category === 'links' && !isEmpty && (
        <ul className={styles.rows}>
          {items.filter(isSharedLinkItem).map((item) => (
            <SharedLink
              key={keyOf(item)}
              item={item}
              onOpen={() => void opening.run(() => openLink(item.url))}
              onJump={onJump}
            />
          ))}
        </ul>
      )}
      {!loading && hasMore && (
        <Button className={styles.more} busy={loadingMore} onClick={() => materials.loadMore()}>
          {loadingMore ? 'Загрузка…' : 'Показать ещё'}
        </Button>
      )}
    </MediaViewerHost>
  );
}

/**
 * Gives the first part of a card's small line. Other files get undefined and show only their
 * origin. An empty artist counts as unknown, and a missing or zero duration is left out together
 * with its dot.
 */
function audioDetail({ type, artist, duration }: SharedAttachment): string | undefined {
  if (type !== 'voice' && type !== 'audio') return undefined;
  const kind = type === 'voice' ? 'Голосовое сообщение' : artist || 'Исполнитель не указан';
  return duration ? `${kind} · ${formatMediaDuration(duration)}` : kind;
}

/** Another message's file may claim the same id. */
const keyOf = ({ messageId, id }: SharedContentItem): string => `${messageId}:${id}`;

const originOf = ({ authorDisplayName, createdAt }: SharedContentItem): string =>
  `${authorDisplayName} · ${materialDateFormat.format(new Date(createdAt))}`;

/**
 * Generic, so that a tile for files can't be given a link, nor a link's card a file.
 */
interface ItemProps<Item extends SharedContentItem> {
  item: Item;
  onJump: (messageId: string) => void;
}

interface SharedImageTileProps extends ItemProps<SharedAttachment> {
  viewerMedia: readonly ViewerMediaItem[];
}

/**
 * Chooses between a picture that opens in the viewer and a plain file tile. The viewer gets the
 * whole list with the id to begin at, so the reader can go on to the neighbours.
 */
function SharedImageTile({ item, viewerMedia, onJump }: SharedImageTileProps) {
  const openMedia = useOpenMedia();
  // Not found means that the panel left the item out of the viewer's list because of its mime
  // type; it can then only be downloaded.
  const shown = viewerMedia.find(({ id }) => id === item.id);
  if (!shown) return <PictureFileTile item={item} onJump={onJump} />;
  return (
    <li className={styles.photo}>
      <ImageTile item={shown} onOpen={(opener) => void openMedia(viewerMedia, item.id, opener)} />
      <div className={styles.strip}>
        <span>{item.authorDisplayName}</span>
        <JumpButton label="Перейти к сообщению" onJump={() => onJump(item.messageId)} />
      </div>
    </li>
  );
}

/** For a picture of a format that pages can't draw. */
function PictureFileTile({ item, onJump }: ItemProps<SharedAttachment>) {
  // Each tile has its own saving state: a download that runs or fails marks this tile alone.
  const { saving, failure, save } = useAttachmentSaving();
  const name = shownFileName(item.originalName);
  return (
    <li className={styles.photo} data-file="">
      <span className={styles.file}>
        <Image size={24} aria-hidden="true" />
        <b title={name}>{name}</b>
        {failure && <small role="alert">{failure}</small>}
      </span>
      <div className={styles.strip}>
        <span>{item.authorDisplayName}</span>
        <Button
          small
          look="icon"
          busy={saving}
          aria-label={`Скачать ${name}`}
          onClick={() => void save(item.url, name)}
        >
          <Download aria-hidden="true" />
        </Button>
        <JumpButton label="Перейти к сообщению" onJump={() => onJump(item.messageId)} />
      </div>
    </li>
  );
}

/**
 * Only videos pass a title; for audio and files the card relies on what its children show.
 */
interface SharedCardProps extends ItemProps<SharedAttachment> {
  title?: string;
  detail?: string | undefined;
  children: ReactNode;
}

/**
 * The frame shared by videos, audio and files: the content comes as children, and below it stand
 * the origin and the way to the message. A missing detail is filtered out before joining, so the
 * line then begins with the author and not with a dot.
 */
function SharedCard({ item, title, detail, onJump, children }: SharedCardProps) {
  return (
    <li className={styles.card}>
      {children}
      <div className={styles.origin}>
        <span>
          {title && <b title={title}>{title}</b>}
          <small>{[detail, originOf(item)].filter(Boolean).join(' · ')}</small>
        </span>
        <JumpButton label="Перейти к исходному сообщению" onJump={() => onJump(item.messageId)} />
      </div>
    </li>
  );
}

/**
 * The counterpart of SharedAttachment: just the members of the union that have a domain.
 */
interface SharedLinkProps extends ItemProps<Extract<SharedContentItem, { domain: string }>> {
  onOpen: () => void;
}

/**
 * Opening is left to the panel, which keeps the error for all links; the card itself only shows
 * the address, in full as a tooltip too.
 */
function SharedLink({ item, onOpen, onJump }: SharedLinkProps) {
  return (
    <li className={styles.card}>
      <FileCard
        name={item.domain}
        icon={<Link2 size={18} />}
        detail={
          <span className={styles.address}>
            <span title={item.url}>{item.url}</span>
            {originOf(item)}
          </span>
        }
      >
        <Button look="icon" aria-label={`Открыть ${item.domain}`} title="Открыть" onClick={onOpen}>
          <SquareArrowOutUpRight size={17} aria-hidden="true" />
        </Button>
        <JumpButton label="Перейти к сообщению" onJump={() => onJump(item.messageId)} />
      </FileCard>
    </li>
  );
}

/**
 * The button shows only an icon, so the label serves both as its accessible name and as its
 * tooltip.
 */
function JumpButton({ label, onJump }: { label: string; onJump: () => void }) {
  return (
    <Button small look="icon" aria-label={label} title={label} onClick={onJump}>
      <MessageSquareText aria-hidden="true" />
    </Button>
  );
}
