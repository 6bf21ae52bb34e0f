/*
 * Measures the width of its box, has the layout computed for it, and puts each tile at the place
 * it was given. The width is state: the first measurement and each later change of size pass
 * through the same function, and a new width leads to a new layout. What a tile shows is up to the
 * caller's renderTile.
 */
import { type ReactNode, useLayoutEffect, useMemo, useRef, useState } from 'react';
import styles from './adaptive-image-album.module.css';
import { type AlbumItem, type AlbumTile, layoutImageAlbum } from './image-album-layout';

interface AdaptiveImageAlbumProps<Item extends AlbumItem> {
  items: readonly Item[];
  maxWidth?: number;
  maxHeight: number;
  minTileSize?: number;
  gap?: number;
  /** Tiles glide to new places. */
  animateLayout?: boolean;
  className?: string;
  ariaLabel?: string;
  renderTile: (item: Item, index: number, tile: AlbumTile) => ReactNode;
}

/** Smaller changes of the width would only blur the pictures. */
const NOTICEABLE_PX = 0.5;

/** Pictures and videos shown together, in rows that fill the width there is. */
export function AdaptiveImageAlbum<Item extends AlbumItem>({
  items,
  maxWidth = 500,
  maxHeight,
  minTileSize = 0,
  gap = 2,
  animateLayout = true,
  className,
  ariaLabel,
  renderTile,
}: AdaptiveImageAlbumProps<Item>) {
  const box = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(maxWidth);

  // A layout effect measures before the browser paints, so the first picture on screen already has
  // the real width instead of maxWidth.
  useLayoutEffect(() => {
    const use = (measured: number) => {
      // Keeps the width between 1 and maxWidth: with a maximum of 500, a measured 620 becomes 500
      // and a 0 becomes 1.
      const next = Math.min(maxWidth, Math.max(1, measured));
      setWidth((current) => (Math.abs(current - next) < NOTICEABLE_PX ? current : next));
    };
    const element = box.current;
    if (!element) return;
    use(element.getBoundingClientRect().width);
    let frame = 0;
    const observer = new ResizeObserver(([entry]) => {
      const measured = entry?.contentRect.width ?? 0;
      // A box that is not displayed reports 0; the last layout stays for when it is shown again.
      if (measured === 0) return;
      cancelAnimationFrame(frame);
      // Waits for the next frame and replaces a request still pending, so several reports before
      // it lead to one update with the latest width.
      frame = requestAnimationFrame(() => use(measured));
    });
    observer.observe(element);
    return () => {
      cancelAnimationFrame(frame);
      observer.disconnect();
    };
  }, [maxWidth]);

  const layout = useMemo(
    () => layoutImageAlbum(items, { availableWidth: width, maxHeight, gap, minTileSize }),
    [items, width, maxHeight, gap, minTileSize],
  );
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for forms
    <div
      ref={box}
      role="group"
      aria-label={ariaLabel}
      data-slot="adaptive-image-album"
      data-album-rows={layout.rows}
      data-animated={animateLayout || undefined}
      className={[styles.album, className].filter(Boolean).join(' ')}
      style={{ width: maxWidth, height: layout.height }}
    >
      {layout.tiles.map((tile) => {
        // A tile names its item by index. The key is the item's id, so an element stays with its
        // picture when the layout moves it, which gliding depends on.
        const item = items[tile.index]!;
        return (
          <div
            key={item.id}
            data-album-index={tile.index}
            className={styles.tile}
            style={{
              width: tile.width,
              height: tile.height,
              transform: `translate(${tile.x}px, ${tile.y}px)`,
              borderRadius: cornersOf(tile),
            }}
          >
            {renderTile(item, tile.index, tile)}
          </div>
        );
      })}
    </div>
  );
}

function cornersOf({ corners }: AlbumTile): string {
  // CSS reads the four radii clockwise from the top left. A tile with only its top left corner on
  // the outside gets "12px 2px 2px 2px".
  return [corners.topLeft, corners.topRight, corners.bottomRight, corners.bottomLeft]
    .map((isOuter) => (isOuter ? '12px' : '2px'))
    .join(' ');
}
