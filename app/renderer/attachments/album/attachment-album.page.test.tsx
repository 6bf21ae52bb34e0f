import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { type MediaServices, MediaServicesContext } from '../media-services';
import type { ViewerMediaItem } from '../viewer/viewer-media';
import { ImageTile } from './attachment-album';

test('a file that is no picture is told to be broken', () => {
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe() {}
      unobserve() {}
    },
  );
  const view = { blobUrl: 'blob:1', error: false };
  const services = { blobs: { hold: () => () => {}, peek: () => view } } as unknown as MediaServices;
  const item = { id: 'a', kind: 'image', originalUrl: '/attachments/a', alt: 'a.png' } as ViewerMediaItem;
  const { container } = render(
    <MediaServicesContext value={services}>
      <ImageTile item={item} onOpen={() => {}} />
    </MediaServicesContext>,
  );
  fireEvent.error(container.querySelector('img')!);
  expect(screen.getByText('Ошибка загрузки превью')).toBeDefined();
  expect(screen.queryByRole('button')).toBeNull();
});
