/*
 * Tests the song queue and the voice note player in a page whose media elements are faked: `play`
 * and `pause` record or fire events, and the promise of `play` comes from `startPlaying`. The blob
 * cache is the real one, with its download replaced, so a test decides when a file arrives or
 * fails. Sounds don't run by themselves; a test fires `ended`, `timeUpdate` and the like to move
 * them on. The mocks are set up before each test and undone after it.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pauseMedia } from '../../audio/media-playback';
import type { MessageAttachment } from '../../content/register-encrypted-attachment';
import { AttachmentBlobCache } from '../blobs/attachment-blob-cache';
import { type MediaServices, MediaServicesContext } from '../media-services';
import { AudioMessageQueue } from './audio-message-queue';
import { VoiceMessagePlayer } from './voice-message-player';

/**
 * What was played, in the order of the calls to `play`, by the label of the player or as 'voice'.
 */
const played: string[] = [];
/**
 * Replaced by tests that need `play` to fail or to be interrupted.
 */
let startPlaying: (element: HTMLMediaElement) => Promise<void>;
const elements = () => [...document.querySelectorAll('audio')];

beforeEach(() => {
  played.length = 0;
  startPlaying = async () => {};
  // Reads as a wish for reduced motion, so the halo writes fixed levels and needs no
  // `AudioContext`.
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe() {}
      unobserve() {}
    },
  );
  URL.createObjectURL = () => `blob:${crypto.randomUUID()}`;
  URL.revokeObjectURL = () => {};
  vi.spyOn(HTMLMediaElement.prototype, 'load').mockImplementation(() => {});
  vi.spyOn(HTMLMediaElement.prototype, 'pause').mockImplementation(function (this: HTMLMediaElement) {
    this.dispatchEvent(new Event('pause'));
  });
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(function (this: HTMLMediaElement) {
    played.push(
      this.closest('[data-slot]')?.querySelector('b, button')?.getAttribute('aria-label') ?? 'voice',
    );
    // Fired before the promise settles, so the player counts as playing even if `startPlaying`
    // rejects later.
    this.dispatchEvent(new Event('play'));
    return startPlaying(this);
  });
});
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

const song = (title: string) =>
  ({
    id: title,
    title,
    url: `/attachments/${title}`,
    originalName: `${title}.mp3`,
    duration: 10,
  }) as MessageAttachment;

/**
 * Each call makes a new services object with its own cache, so neither downloads nor remembered
 * values carry over from another test.
 */
function show(children: React.ReactNode, load = async (_url: string) => new Blob()) {
  const services = { blobs: new AttachmentBlobCache({ load }) } as unknown as MediaServices;
  return render(<MediaServicesContext value={services}>{children}</MediaServicesContext>);
}

const songs = (names: string[]) => (
  <AudioMessageQueue messageId="m" own={false} attachments={names.map(song)} />
);
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));

// B fails while it loads and never reaches `play`, so the second entry in `played` is C. The
// single alert belongs to B, and after C, the last song, nothing plays again.
test('songs of a message follow each other, and one that fails is passed over', async () => {
  show(songs(['A', 'B', 'C']), async (url) => {
    if (url.endsWith('B')) throw new Error('gone');
    return new Blob();
  });
  press('Воспроизвести: A');
  await waitFor(() => expect(played).toHaveLength(1));
  fireEvent.ended(elements()[0]!);
  await waitFor(() => expect(played).toHaveLength(2));
  expect(screen.getByRole('button', { name: 'Пауза: C' })).toBeDefined();
  expect(screen.getAllByRole('alert')).toHaveLength(1);
  fireEvent.ended(elements()[2]!);
  expect(screen.queryByRole('button', { name: /^Пауза/ })).toBeNull();
});

// The fake pauses within `play` and then rejects as a browser does. Both buttons must offer to
// play again, B must not have started, and no alert may appear.
test('a pause before the sound has begun is neither a failure nor the end', async () => {
  startPlaying = async (element) => {
    element.pause();
    throw new DOMException('interrupted', 'AbortError');
  };
  show(songs(['A', 'B']));
  press('Воспроизвести: A');
  await waitFor(() => expect(played).toHaveLength(1));
  await waitFor(() => expect(screen.getAllByRole('button', { name: /^Воспроизвести/ })).toHaveLength(2));
  expect([played.length, screen.queryByRole('alert')]).toEqual([1, null]);
});

// Both downloads stay open until the test resolves them. Pressing the voice note withdraws the
// waiting start of A, so A gets its source later but stays quiet.
test('the player pressed last plays, also when the other one loads later', async () => {
  const loads = new Map<string, (blob: Blob) => void>();
  show(
    <>
      {songs(['A'])}
      <VoiceMessagePlayer attachment={{ url: '/attachments/voice', duration: 4 }} />
    </>,
    (url) => new Promise((resolve) => loads.set(url.split('/').pop()!, resolve)),
  );
  press('Воспроизвести: A');
  press('Воспроизвести голосовое сообщение');
  loads.get('voice')?.(new Blob());
  await waitFor(() => expect(played).toEqual(['voice']));
  loads.get('A')?.(new Blob());
  // Waits until A has its source; before that, the last expectation would hold without proving
  // anything.
  await waitFor(() => expect(elements()[0]?.src).toMatch(/^blob:/));
  expect(played).toEqual(['voice']);
});

test('a voice note that is still loading when a call begins does not start over it', async () => {
  let loaded = (_: Blob) => {};
  show(
    <VoiceMessagePlayer attachment={{ url: '/attachments/voice', duration: 4 }} />,
    () => new Promise((resolve) => (loaded = resolve)),
  );
  press('Воспроизвести голосовое сообщение');
  // `pauseMedia` must also cancel a start that is still waiting for its download, not just pause
  // what already sounds.
  act(pauseMedia);
  loaded(new Blob());
  await waitFor(() => expect(elements()[0]?.src).toMatch(/^blob:/));
  expect(played).toEqual([]);
});

// A `blob:` address needs no download. An infinite duration counts as unknown, so the 4 seconds of
// the message are shown. Two more presses go from 1.5 to 2 and back to 1.
test('a voice note keeps the chosen speed while it loads, and its length when the file knows none', () => {
  show(<VoiceMessagePlayer attachment={{ url: 'blob:1', duration: 4 }} />);
  const speed = screen.getByRole('button', { name: 'Скорость воспроизведения' });
  fireEvent.click(speed);
  const [audio] = elements();
  expect([speed.textContent, audio?.playbackRate, audio?.defaultPlaybackRate]).toEqual(['1.5×', 1.5, 1.5]);
  Object.defineProperty(audio, 'duration', { value: Number.POSITIVE_INFINITY });
  fireEvent.durationChange(audio!);
  expect(screen.getByText('0:00 / 0:04')).toBeDefined();
  fireEvent.click(speed);
  fireEvent.click(speed);
  expect(audio?.playbackRate).toBe(1);
});

test('a voice note goes on where it was paused after its row has left the page, and from the beginning after its end', () => {
  // Without metadata the player ignores `timeUpdate`, since an element that is loading again
  // stands at its beginning.
  vi.spyOn(HTMLMediaElement.prototype, 'readyState', 'get').mockReturnValue(HTMLMediaElement.HAVE_METADATA);
  const services = {
    blobs: new AttachmentBlobCache({ load: async () => new Blob() }),
  } as unknown as MediaServices;
  // Unmounts the player and shows a new one, as when its row returns to the page. The services
  // object decides which memory the new player reads.
  const open = (account = services) => {
    cleanup();
    render(
      <MediaServicesContext value={account}>
        <VoiceMessagePlayer attachment={{ url: '/attachments/voice', duration: 480 }} />
      </MediaServicesContext>,
    );
    const audio = elements()[0]!;
    fireEvent.loadedMetadata(audio);
    return audio;
  };
  const first = open();
  press('Скорость воспроизведения');
  first.currentTime = 300;
  fireEvent.pause(first);

  const second = open();
  expect([second.currentTime, second.playbackRate]).toEqual([300, 1.5]);
  expect(screen.getByText('5:00 / 8:00')).toBeDefined();
  // A copy of the services is another key of the memories, like another account, so this player
  // begins at 0.
  expect(open({ ...services }).currentTime).toBe(0);

  const third = open();
  third.currentTime = 480;
  // Stores 480 as the position first, so that the last expectation shows that `ended` forgets it.
  fireEvent.timeUpdate(third);
  fireEvent.ended(third);
  expect(open().currentTime).toBe(0);
});

test('songs stay as quiet as the user has made them', () => {
  const services = {
    blobs: new AttachmentBlobCache({ load: async () => new Blob() }),
  } as unknown as MediaServices;
  const open = () => {
    cleanup();
    render(<MediaServicesContext value={services}>{songs(['A'])}</MediaServicesContext>);
    return screen.getByRole<HTMLInputElement>('slider', { name: 'Громкость: A' });
  };
  // The change is made on the first player and read from the second, after the first has been
  // unmounted.
  fireEvent.change(open(), { target: { value: '0.2' } });
  expect([open().value, elements()[0]?.volume]).toEqual(['0.2', 0.2]);
});
