import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { AttachmentThumbnail } from '../attachment-thumbnail';
import { type MediaServices, MediaServicesContext } from '../media-services';
import type { ViewerMediaItem } from '../viewer/viewer-media';
import { ImageTile } from './attachment-album';

const view = { blobUrl: 'blob:1', error: false };
/**
 * The store gives the same finished view for any address, so neither test waits for a download.
 */
const services = { blobs: { hold: () => () => {}, peek: () => view } } as unknown as MediaServices;

afterEach(cleanup);

test('a file that is no picture is shown as broken', () => {
  // This observer never reports anything; the tile shows its picture all the same, as the store
  // already has it.
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe() {}
      unobserve() {}
    },
  );
  const item = { id: 'a', kind: 'image', originalUrl: '/attachments/a', alt: 'a.png' } as ViewerMediaItem;
  const { container } = render(
    <MediaServicesContext value={services}>
      <ImageTile item={item} onOpen={() => {}} />
    </MediaServicesContext>,
  );
  fireEvent.error(container.querySelector('img')!);
  expect(screen.getByText('Ошибка загрузки превью')).toBeDefined();
  // The button goes together with the image, so a broken picture can not be opened.
  expect(screen.queryByRole('button')).toBeNull();
});

test('a picture that can not be decoded leaves an icon', () => {
  const { container } = render(
    <MediaServicesContext value={services}>
      <AttachmentThumbnail url="/attachments/a" isPicture />
    </MediaServicesContext>,
  );
  fireEvent.error(container.querySelector('img')!);
  expect([container.querySelector('img'), container.querySelectorAll('svg').length]).toEqual([null, 1]);
});
