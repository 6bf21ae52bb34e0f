/*
 * Drives MediaViewerHost through a page in which it sits inside another open dialog, with the
 * media services replaced by stubs. Each test clicks the button for item b2 and reads the viewer's
 * state from its "2 из 2" counter, which is absent while the viewer is closed. The list can be
 * replaced from outside while the viewer is open, which is how growing and shrinking lists are
 * tried.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Dialog, DialogContent } from '../../ui/dialog';
import { type MediaServices, MediaServicesContext } from '../media-services';
import { MediaViewerHost, useOpenMedia } from './media-viewer-host';
import type { ViewerMediaItem } from './viewer-media';

const PLAIN = 'http://127.0.0.1:3000/attachments/';
const PROTECTED = 'http://127.0.0.1:3000/crypto/chats/a1/attachments/';
const itemsAt = (base: string, ...ids: string[]): ViewerMediaItem[] =>
  ids.map((id) => ({ id, kind: 'image', originalUrl: base + id, alt: `${id}.png`, width: 10, height: 10 }));

/**
 * One shared object, so repeated peeks return the same reference and never look like a change.
 */
const view = { blobUrl: 'blob:1', error: false };
const services = {
  blobs: { hold: () => () => {}, peek: () => view },
  videos: {},
  fetch: vi.fn(),
  save: vi.fn(async () => true),
  openViewerWindow: vi.fn(async () => true),
};

function Opener({ items }: { items: readonly ViewerMediaItem[] }) {
  const open = useOpenMedia();
  return (
    <button type="button" onClick={(event) => void open(items, 'b2', event.currentTarget)}>
      Фото
    </button>
  );
}

/**
 * Page assigns its state setter here on every render, so a test must render Page before calling
 * this. Calls come from outside React's events, hence the waitFor after them.
 */
let show: (items: readonly ViewerMediaItem[]) => void;

function Page({ first }: { first: readonly ViewerMediaItem[] }) {
  const [items, setItems] = useState(first);
  const [isOpen, setOpen] = useState(true);
  show = setItems;
  return (
    <MediaServicesContext value={services as unknown as MediaServices}>
      <Dialog open={isOpen} onOpenChange={setOpen}>
        <DialogContent aria-label="Материалы">
          <MediaViewerHost items={items}>
            <Opener items={items} />
          </MediaViewerHost>
        </DialogContent>
      </Dialog>
    </MediaServicesContext>
  );
}

/**
 * Undefined when no counter is on the page, which the tests read as a closed viewer.
 */
const counter = () => screen.queryByText(/^\d+ из \d+$/)?.textContent;
const materials = () => screen.queryByLabelText('Материалы');

beforeEach(() => {
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.clearAllMocks();
});

test('pictures of plain chats open in their window if there is one, protected ones never leave the page', async () => {
  render(<Page first={itemsAt(PLAIN, 'a1', 'b2')} />);
  await userEvent.click(screen.getByText('Фото'));
  expect(services.openViewerWindow).toHaveBeenCalledWith(expect.objectContaining({ activeIndex: 1 }));
  expect(counter()).toBeUndefined();
  // A rejected window call must count as "no window": the host falls back to the viewer in the
  // page.
  services.openViewerWindow.mockRejectedValueOnce(new Error('no window'));
  await userEvent.click(screen.getByText('Фото'));
  expect(counter()).toBe('2 из 2');
  // Without unmounting the first page there would be two buttons with the same text, and the old
  // counter would still be found.
  cleanup();
  services.openViewerWindow.mockClear();
  // Only one of the two items is protected, yet the whole list has to stay in the page, because
  // the window would receive all of it.
  render(<Page first={[...itemsAt(PLAIN, 'a1'), ...itemsAt(PROTECTED, 'b2')]} />);
  await userEvent.click(screen.getByText('Фото'));
  expect(services.openViewerWindow).not.toHaveBeenCalled();
  expect(counter()).toBe('2 из 2');
});

test('keys move through the list while it grows, and close the viewer alone', async () => {
  render(<Page first={itemsAt(PROTECTED, 'a1', 'b2')} />);
  await userEvent.click(screen.getByText('Фото'));
  // b2 is the last of two, so moving right wraps round to a1.
  fireEvent.keyDown(document.body, { key: 'ArrowRight' });
  expect(counter()).toBe('1 из 2');
  // The viewer remembers the id and not the position: a1 moves from first to second when c3 is put
  // before it.
  show(itemsAt(PROTECTED, 'c3', 'a1', 'b2', 'd4'));
  await waitFor(() => expect(counter()).toBe('2 из 4'));
  fireEvent.keyDown(document.body, { key: 'Escape' });
  await waitFor(() => expect(counter()).toBeUndefined());
  expect(materials()).toBeTruthy();
});

test('a picture that is deleted meanwhile is not shown any more', async () => {
  render(<Page first={itemsAt(PROTECTED, 'a1', 'b2')} />);
  await userEvent.click(screen.getByText('Фото'));
  // The shown id is no longer found in the list, so the host clears its viewer state.
  show(itemsAt(PROTECTED, 'a1'));
  await waitFor(() => expect(counter()).toBeUndefined());
  // Bringing b2 back must not reopen the viewer, as it would if the host had merely hidden it.
  show(itemsAt(PROTECTED, 'a1', 'b2'));
  await waitFor(() => expect(materials()).toBeTruthy());
  expect(screen.queryByAltText('b2.png')).toBeNull();
});

test('nothing is said about a picture that the user did not save after all', async () => {
  render(<Page first={itemsAt(PROTECTED, 'a1', 'b2')} />);
  await userEvent.click(screen.getByText('Фото'));
  const save = async () => {
    fireEvent.contextMenu(screen.getByAltText('b2.png'));
    fireEvent.click(await screen.findByRole('menuitem', { name: 'Сохранить в галерею' }));
  };
  // Applies to the first save only; the second gets the stub's usual true and must show the
  // message.
  services.save.mockResolvedValueOnce(false);
  await save();
  await waitFor(() => expect(services.save).toHaveBeenCalledWith(`${PROTECTED}b2`, 'b2.png'));
  expect(screen.queryByText('Изображение сохранено')).toBeNull();
  await save();
  await screen.findByText('Изображение сохранено');
});
