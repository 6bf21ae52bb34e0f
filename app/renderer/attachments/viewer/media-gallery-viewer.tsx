/*
 * Draws the viewer's whole surface: the active picture or video between its neighbours, the
 * toolbar, the counter, messages and the picture's menu. The parent owns the index and the
 * sources, so a step only calls back and the new item arrives as props. Zoom and position live in
 * a ZoomStage made for each item, which ViewerGestures, the wheel and the zoom buttons change and
 * Picture draws. Listeners that outlive a render reach the current callbacks through a ref.
 */
import {
  ChevronLeft,
  ChevronRight,
  Copy,
  Download,
  Maximize,
  TriangleAlert,
  X,
  ZoomIn,
  ZoomOut,
} from 'lucide-react';
import { type MouseEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useStore } from 'zustand';
import { Button } from '../../ui/button';
import { Menu, MenuContent, MenuItem } from '../../ui/menu';
import { Spinner } from '../../ui/spinner';
import { useMediaServices } from '../media-services';
import { MediaSlide } from '../video/media-slide';
import { copyImageToClipboard, ImageClipboardUnavailableError } from './image-clipboard';
import styles from './media-gallery-viewer.module.css';
import { ViewerGestures } from './viewer-gestures';
import type { ViewerMediaItem } from './viewer-media';
import { type Point, ZoomStage } from './zoom-stage';

export interface MediaGalleryViewerProps {
  images: readonly ViewerMediaItem[];
  activeIndex: number;
  /** The active item's URL; null until it is loaded. */
  source: string | null;
  /** Gets another URL for a video whose own has expired. */
  renewSource?: (() => void) | undefined;
  posterSource?: string | null;
  /**
   * The neighbours lie ready beside the active slide for a swipe; null leaves that side empty.
   */
  previousSource?: string | null;
  nextSource?: string | null;
  loading: boolean;
  error: boolean;
  /** Resolves with false when the user cancelled the dialog. */
  saveItem: (item: ViewerMediaItem) => Promise<boolean>;
  onClose: () => void;
  /**
   * The viewer keeps no index of its own: unless the parent answers with a new activeIndex, the
   * same item stays.
   */
  onActiveIndexChange: (index: number) => void;
}

interface Status {
  readonly text: string;
  /** A success, whose text disappears by itself. */
  readonly isGood?: true;
}

/** Before the first comes the last. */
export const wrapIndex = (index: number, count: number, delta: number): number =>
  count <= 1 ? 0 : (index + delta + count) % count;

/** Shows one picture or video of several, over the whole window. Its parent loads them and chooses the active one. */
export function MediaGalleryViewer(props: MediaGalleryViewerProps) {
  // An index without an item shows nothing, so Viewer and its hooks can rely on having one.
  const item = props.images[props.activeIndex];
  return item ? <Viewer {...props} item={item} /> : null;
}

function Viewer({ item, ...props }: MediaGalleryViewerProps & { item: ViewerMediaItem }) {
  const { images, activeIndex, source, loading, error, saveItem, onClose, onActiveIndexChange } = props;
  const { inBrowser } = useMediaServices();
  const surface = useRef<HTMLDivElement>(null);
  const viewport = useRef<HTMLDivElement>(null);
  const backdrop = useRef<HTMLDivElement>(null);
  // The stage is kept together with the id it was made for, so that the check below notices a
  // change of item.
  const [shown, setShown] = useState(() => ({ id: item.id, stage: new ZoomStage(item) }));
  const { stage } = shown;
  // Holds the address that failed instead of a flag, so another source for the same item gets its
  // own try without a reset.
  const [failedSource, setFailedSource] = useState<string | null>(null);
  const [menuAt, setMenuAt] = useState<Point | null>(null);
  const [status, setStatus] = useState<Status | null>(null);
  // Setting state while rendering makes React repeat the render before anything is shown, so a new
  // item never appears with the old zoom. An equal id in a new object keeps the stage and with it
  // the user's zoom.
  if (shown.id !== item.id) {
    setShown({ id: item.id, stage: new ZoomStage(item) });
    setStatus(null);
  }

  const isVideo = item.kind === 'video';
  const hasSeveral = images.length > 1;
  const isFailed = error || (source !== null && failedSource === source);

  const step = (direction: 1 | -1) => onActiveIndexChange(wrapIndex(activeIndex, images.length, direction));
  const close = () => {
    // Paused before the parent is told, so that the sound doesn't go on while the viewer is being
    // closed.
    surface.current?.querySelector('video')?.pause();
    onClose();
  };
  // The gestures and the key listener are set up once but need the functions of the latest render,
  // which know the current index. Calling a step captured earlier would start from an old item.
  const latest = useRef({ step, close, isMenuOpen: false });
  // Has no dependencies on purpose: it runs after each render and before the browser handles the
  // next input.
  useLayoutEffect(() => {
    latest.current = { step, close, isMenuOpen: menuAt !== null };
  });

  // One instance serves the viewer as long as it is mounted; a state initializer creates it a
  // single time.
  const [gestures] = useState(
    () =>
      new ViewerGestures({
        // Renders the new item before the call returns, so that the gesture code goes on with the
        // page already changed.
        step: (direction) => flushSync(() => latest.current.step(direction)),
        close: () => latest.current.close(),
        openMenu: setMenuAt,
      }),
  );
  // The three elements exist when a layout effect runs, hence the assertions. What attach returns
  // is used as the cleanup.
  useLayoutEffect(
    () =>
      gestures.attach({
        surface: surface.current!,
        viewport: viewport.current!,
        backdrop: backdrop.current!,
      }),
    [gestures],
  );
  useLayoutEffect(() => {
    // Without a stage the gestures have nothing to zoom or move, which is what a video needs.
    gestures.stage = isVideo ? null : stage;
    gestures.hasSeveral = hasSeveral;
  }, [gestures, stage, isVideo, hasSeveral]);

  useLayoutEffect(() => {
    const box = viewport.current!;
    // The stage can't know how large a picture may be shown until it has the viewport's size. Each
    // new stage is measured at once, then again whenever the box changes, for example when a phone
    // is turned.
    const measure = () => stage.measured({ width: box.clientWidth, height: box.clientHeight });
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(box);
    return () => observer.disconnect();
  }, [stage]);

  // The page's back gesture is only possible while the picture can't be moved.
  useLayoutEffect(() => {
    const update = () => {
      // Written straight to the element, so that moving a picture doesn't render the whole viewer.
      // The dialog's back gesture compares it with the string "true"; for a video it is true
      // whatever the stage says.
      surface.current!.dataset['isAtFit'] = String(isVideo || stage.isAtFit);
    };
    update();
    return stage.state.subscribe(update);
  }, [stage, isVideo]);

  // Only a listener that isn't passive can keep the page from zooming.
  useEffect(() => {
    const box = viewport.current!;
    const onWheel = (event: WheelEvent) => {
      // A plain wheel is left alone. Browsers report a trackpad pinch as a wheel event with
      // ctrlKey set, so pinching arrives here too.
      if (!event.ctrlKey && !event.metaKey) return;
      // Comes before the check for a loaded picture, so the page itself doesn't zoom while the
      // picture is still loading.
      event.preventDefault();
      if (stage.state.getState().loaded) stage.zoom(event.deltaY < 0 ? 1 : -1);
    };
    box.addEventListener('wheel', onWheel, { passive: false });
    return () => box.removeEventListener('wheel', onWheel);
  }, [stage]);

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      // An open menu handles its own keys, so Escape closes the menu first and the viewer only
      // when pressed again. Keys that belong to text composition are ignored too.
      if (latest.current.isMenuOpen || event.isComposing) return;
      // Inside a video's controls the arrows keep their own meaning, such as moving a slider;
      // Escape closes the viewer from there as well.
      const isInControls = event.target instanceof Element && event.target.closest('[data-media-control]');
      if (event.key === 'Escape') latest.current.close();
      else if (hasSeveral && !isInControls && event.key === 'ArrowLeft') latest.current.step(-1);
      else if (hasSeveral && !isInControls && event.key === 'ArrowRight') latest.current.step(1);
      else return;
      // A dialog under the viewer must not react to the same key.
      event.preventDefault();
      event.stopPropagation();
    };
    // Listens on the window in the capture phase, so it sees the key before the elements inside
    // the page. The removal must name the same phase, or the listener would stay.
    window.addEventListener('keydown', onKeyDown, true);
    return () => window.removeEventListener('keydown', onKeyDown, true);
  }, [hasSeveral]);

  async function save() {
    setStatus(null);
    try {
      // A cancelled dialog gives false and leaves no message, since nothing went wrong.
      if (await saveItem(item)) {
        const picture = inBrowser
          ? 'Открыт browser download для сохранения изображения'
          : 'Изображение сохранено';
        setStatus({ text: isVideo ? 'Видео сохранено' : picture, isGood: true });
      }
    } catch {
      setStatus({ text: `Не удалось сохранить ${isVideo ? 'видео' : 'изображение'}` });
    }
  }

  async function copy() {
    if (!source) return;
    setStatus(null);
    try {
      // Called without anything awaited before it, because the clipboard may only be written
      // directly after the user's click.
      await copyImageToClipboard(source);
      setStatus({ text: 'Изображение скопировано', isGood: true });
    } catch (failure) {
      const isUnavailable = failure instanceof ImageClipboardUnavailableError;
      // When copying fails the file is saved instead, and the text tells what became of both
      // attempts.
      setStatus({ text: await saveInstead(isUnavailable) });
    }
  }

  async function saveInstead(isUnavailable: boolean): Promise<string> {
    try {
      // The user declined the file as well, so only the failed copy is reported.
      if (!(await saveItem(item))) return 'Не удалось скопировать изображение';
    } catch {
      return inBrowser
        ? 'Браузер не разрешил скопировать или загрузить изображение'
        : 'Не удалось скопировать или сохранить изображение';
    }
    return isUnavailable
      ? 'Копирование изображений недоступно — файл загружен'
      : 'Не удалось скопировать изображение — файл загружен';
  }

  function clickBeside(event: MouseEvent) {
    // Clicks on the slide, the buttons or the texts bubble up with another target and don't close
    // the viewer.
    if (event.target !== surface.current && event.target !== viewport.current) return;
    // The gestures may claim the click by its time, so that the end of a swipe isn't taken for a
    // click beside the picture.
    if (!gestures.suppressTap(event.timeStamp)) close();
  }

  /** A picture can't have the focus, so the menu key opens its menu from every button. */
  function openMenuByKey(event: MouseEvent) {
    // The browser's own menu is suppressed for mouse and touch too, even though they open nothing
    // here.
    event.preventDefault();
    const isMouse = event.button === 2;
    const isTouch = (event.nativeEvent as PointerEvent).pointerType === 'touch';
    // What is neither the right button nor a touch came from the keyboard and has no useful
    // position, so the menu opens in the middle: at 600, 400 in a window of 1200 by 800. A video
    // has no such menu.
    if (!isMouse && !isTouch && !isVideo) setMenuAt({ x: window.innerWidth / 2, y: window.innerHeight / 2 });
  }

  // Shared by pictures and videos, so that a swipe works the same on both.
  const handlers = {
    onPointerDown: (event: React.PointerEvent) => {
      // A new touch clears the last message, including a failure, which doesn't disappear by
      // itself.
      setStatus(null);
      try {
        // With the capture, moves and the release still arrive after the pointer has left the
        // slide. The call throws when the pointer is no longer active.
        event.currentTarget.setPointerCapture(event.pointerId);
      } catch {
        // The gesture works without it while the pointer stays over the picture.
      }
      gestures.press(event);
    },
    onPointerMove: (event: React.PointerEvent) => gestures.move(event),
    onPointerUp: (event: React.PointerEvent) => gestures.release(event),
    // The browser cancels a pointer when it takes the touch over, so no release will follow to end
    // the gesture.
    onPointerCancel: () => gestures.cancel(),
  };

  return (
    <div className={styles.viewer}>
      <div ref={backdrop} className={styles.backdrop} />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: Escape and the close button do the same */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: Escape and the close button do the same */}
      <div
        ref={surface}
        data-slot="image-viewer-surface"
        className={styles.surface}
        onClick={clickBeside}
        onContextMenu={openMenuByKey}
      >
        <div ref={viewport} data-slot="image-viewer-viewport" className={styles.viewport}>
          <Neighbour source={props.previousSource} side="before" />
          {!isFailed && source && (
            <div className={styles.slide} key={item.id}>
              {isVideo ? (
                <MediaSlide
                  media={item}
                  source={source}
                  renewSource={props.renewSource}
                  poster={props.posterSource ?? null}
                  onDownloadOriginal={save}
                  suppressTap={(now) => gestures.suppressTap(now)}
                  {...handlers}
                />
              ) : (
                <Picture
                  key={source}
                  stage={stage}
                  source={source}
                  alt={item.alt}
                  onError={() => setFailedSource(source)}
                  onDoubleClick={(event) => gestures.doubleClick(event)}
                  onContextMenu={(event) => {
                    event.preventDefault();
                    // Otherwise the surface's handler would get the event as well. As it isn't
                    // reached, the browser's menu has to be prevented here too.
                    event.stopPropagation();
                    // Opens where the pointer is, unlike the menu key, which has only the middle
                    // of the window.
                    setMenuAt({ x: event.clientX, y: event.clientY });
                  }}
                  {...handlers}
                />
              )}
            </div>
          )}
          <Neighbour source={props.nextSource} side="after" />
        </div>
        {loading && !source && !isFailed && (
          <output className={styles.message} aria-label={isVideo ? 'Загрузка видео' : 'Загрузка изображения'}>
            <Spinner />
          </output>
        )}
        {(isFailed || (!source && !loading)) && (
          <p role="alert" className={styles.message}>
            <TriangleAlert size={28} aria-hidden="true" />
            {failureText(isVideo, isFailed)}
          </p>
        )}

        <div className={styles.toolbar}>
          {!isVideo && <ZoomControls key={item.id} stage={stage} />}
          <Button
            look="icon"
            data-slot="media-viewer-close"
            aria-label={isVideo ? 'Закрыть просмотр видео' : 'Закрыть просмотр изображения'}
            onClick={close}
          >
            <X size={20} aria-hidden="true" />
          </Button>
        </div>
        {hasSeveral && (
          <>
            <Button
              look="icon"
              className={styles.previous}
              aria-label={isVideo ? 'Предыдущее медиа' : 'Предыдущее изображение'}
              onClick={() => step(-1)}
            >
              <ChevronLeft size={22} aria-hidden="true" />
            </Button>
            <Button
              look="icon"
              className={styles.next}
              aria-label={isVideo ? 'Следующее медиа' : 'Следующее изображение'}
              onClick={() => step(1)}
            >
              <ChevronRight size={22} aria-hidden="true" />
            </Button>
            <p className={styles.counter}>
              {activeIndex + 1} из {images.length}
            </p>
          </>
        )}
        {status && (
          <output className={styles.status} data-good={status.isGood}>
            {status.text}
          </output>
        )}
      </div>
      <Menu open={menuAt !== null} onOpenChange={(open) => !open && setMenuAt(null)}>
        {menuAt && (
          <MenuContent point={menuAt} label="Действия с изображением">
            <MenuItem icon={<Download aria-hidden="true" />} onClick={save}>
              Сохранить в галерею
            </MenuItem>
            <MenuItem icon={<Copy aria-hidden="true" />} onClick={copy}>
              Копировать
            </MenuItem>
          </MenuContent>
        )}
      </Menu>
    </div>
  );
}

function failureText(isVideo: boolean, isFailed: boolean): string {
  // Not failed means that loading ended without any address, so there was nothing to try; the
  // other text is for a source that was tried or reported as broken.
  if (!isFailed) return isVideo ? 'Видео недоступно.' : 'Оригинал изображения недоступен.';
  return `Не удалось загрузить ${isVideo ? 'видео' : 'изображение'}. Возможно, вложение удалено или недоступно.`;
}

/**
 * Hidden from screen readers, since it is only a preview of the next step. With two items both
 * sides show the same one: from index 0, both (0 - 1 + 2) % 2 and (0 + 1 + 2) % 2 give 1.
 */
function Neighbour({ source, side }: { source: string | null | undefined; side: 'before' | 'after' }) {
  if (!source) return null;
  return (
    <div className={styles.slide} data-side={side} aria-hidden="true">
      <img src={source} alt="" draggable={false} decoding="async" className={styles.neighbour} />
    </div>
  );
}

/**
 * The stage and the source are required here; the other image attributes, among them the pointer
 * handlers, are passed through to the element.
 */
interface PictureProps extends React.ComponentProps<'img'> {
  stage: ZoomStage;
  source: string;
  alt: string;
}

function Picture({ stage, source, alt, ...handlers }: PictureProps) {
  // The subscription sits here and not in Viewer, so a drag that changes the offset many times a
  // second redraws the picture without the toolbar's buttons for stepping and closing. Until the
  // natural size is known, the picture stays hidden unless the stage counts it as loaded.
  const { natural, scale, offset, animated, loaded } = useStore(stage.state);
  return (
    <img
      src={source}
      alt={alt}
      draggable={false}
      // It must not flicker after being swiped in.
      decoding="sync"
      className={styles.picture}
      data-animated={animated}
      data-pannable={stage.canPan}
      style={{
        ...(natural.width > 0 ? natural : { visibility: loaded ? 'visible' : 'hidden' }),
        transform: `translate(-50%, -50%) translate(${offset.x}px, ${offset.y}px) scale(${scale})`,
      }}
      onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) =>
        stage.pictureLoaded({ width, height })
      }
      {...handlers}
    />
  );
}

/**
 * The limits are read from the stage's getters, which don't notify by themselves; the subscription
 * below redraws the buttons when the state changes. The label is rounded, so a scale of 0.254
 * reads 25%.
 */
function ZoomControls({ stage }: { stage: ZoomStage }) {
  const { mode, scale, loaded } = useStore(stage.state);
  return (
    <>
      <Button
        look="icon"
        aria-label="Уменьшить масштаб"
        disabled={!stage.canZoomOut}
        onClick={() => stage.zoom(-1)}
      >
        <ZoomOut size={18} aria-hidden="true" />
      </Button>
      <output className={styles.scale}>{Math.round(scale * 100)}%</output>
      <Button
        look="icon"
        aria-label="Увеличить масштаб"
        disabled={!stage.canZoomIn}
        onClick={() => stage.zoom(1)}
      >
        <ZoomIn size={18} aria-hidden="true" />
      </Button>
      <Button
        look="icon"
        aria-label="Вписать изображение"
        aria-pressed={mode === 'fit'}
        disabled={!loaded}
        onClick={() => stage.showWhole(true)}
      >
        <Maximize size={18} aria-hidden="true" />
      </Button>
      <Button
        look="icon"
        aria-label="Показать в масштабе 100%"
        aria-pressed={mode === 'actual'}
        disabled={!loaded}
        onClick={() => stage.showActualSize()}
      >
        1:1
      </Button>
    </>
  );
}
