/*
 * Checks that what the user has set on a player survives its unmounting, as happens when a message
 * scrolls out of view. Both tests render a player, change it, unmount it and render it anew, then
 * compare the new audio element and what is on the screen. Media functions are replaced by stubs,
 * so the tests fire the media events themselves.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { MessageAttachment } from '../../content/register-encrypted-attachment';
import { AttachmentBlobCache } from '../blobs/attachment-blob-cache';
import { type MediaServices, MediaServicesContext } from '../media-services';
import { AudioMessageQueue } from './audio-message-queue';
import { VoiceMessagePlayer } from './voice-message-player';

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test('a voice note paused in the middle goes on there after it was scrolled out of view', async () => {
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  // Never calls back, so nothing in these tests depends on an element coming into view.
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe() {}
      unobserve() {}
    },
  );
  URL.createObjectURL = () => 'blob:1';
  // Times are kept by element, so the second audio element starts at 0. If it shows 300, the
  // player has put it there, not this stub.
  const times = new WeakMap<HTMLMediaElement, number>();
  // 4 is `HAVE_ENOUGH_DATA`: the element claims to be ready to play although nothing is loaded.
  vi.spyOn(HTMLMediaElement.prototype, 'readyState', 'get').mockReturnValue(4);
  vi.spyOn(HTMLMediaElement.prototype, 'load').mockImplementation(() => {});
  vi.spyOn(HTMLMediaElement.prototype, 'pause').mockImplementation(() => {});
  Object.defineProperty(HTMLMediaElement.prototype, 'currentTime', {
    configurable: true,
    get(this: HTMLMediaElement) {
      return times.get(this) ?? 0;
    },
    set(this: HTMLMediaElement, time: number) {
      times.set(this, time);
    },
  });
  // The players here are given just the blob cache, hence the cast. Both renderings share it.
  const services = {
    blobs: new AttachmentBlobCache({ load: async () => new Blob() }),
  } as unknown as MediaServices;
  const show = () => {
    const { unmount } = render(
      <MediaServicesContext value={services}>
        <VoiceMessagePlayer attachment={{ url: '/attachments/voice', duration: 480 }} />
      </MediaServicesContext>,
    );
    return { audio: document.querySelector('audio')!, unmount };
  };

  const first = show();
  // One click takes the speed to 1.5, which the second player must have as well.
  fireEvent.click(screen.getByRole('button', { name: 'Скорость воспроизведения' }));
  first.audio.currentTime = 300;
  // Setting the time fires no event here, so the pause event is what tells the player, and it has
  // to come before the unmounting.
  fireEvent.pause(first.audio);
  first.unmount();

  const { audio } = show();
  // The stubbed `load` reports nothing, so the new element's metadata must be announced by hand
  // before its position is checked.
  fireEvent.loadedMetadata(audio);
  expect([audio.currentTime, audio.playbackRate]).toEqual([300, 1.5]);
  // 300 of 480 seconds.
  expect(screen.getByText('5:00 / 8:00')).toBeDefined();
});

test('songs stay as quiet as the user has made them', () => {
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe() {}
      unobserve() {}
    },
  );
  vi.spyOn(HTMLMediaElement.prototype, 'load').mockImplementation(() => {});
  vi.spyOn(HTMLMediaElement.prototype, 'pause').mockImplementation(() => {});
  const song = { id: 'a', title: 'A', url: '/attachments/a', originalName: 'a.mp3' } as MessageAttachment;
  const services = {
    blobs: new AttachmentBlobCache({ load: async () => new Blob() }),
  } as unknown as MediaServices;
  // The message id stays the same for both renderings, because the volume is remembered under it.
  const show = () =>
    render(
      <MediaServicesContext value={services}>
        <AudioMessageQueue messageId="m" own={false} attachments={[song]} />
      </MediaServicesContext>,
    );
  const volume = () => screen.getByRole<HTMLInputElement>('slider', { name: 'Громкость: A' });
  const { unmount } = show();
  fireEvent.change(volume(), { target: { value: '0.2' } });
  unmount();
  show();
  // Slider and audio element are both compared: the slider could show the remembered volume while
  // the element still played at full volume.
  expect([volume().value, document.querySelector('audio')?.volume]).toEqual(['0.2', 0.2]);
});
