/*
 * Renders `MediaSlide` with a real `VideoElementPool` whose elements the test makes itself, so
 * that errors and durations can be set by hand. The first test takes a video through two network
 * errors with a new source in between. The second moves the position slider before any media event
 * has come.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type MediaServices, MediaServicesContext } from '../media-services';
import { MediaSlide } from './media-slide';
import { VideoElementPool } from './video-element-pool';

beforeEach(() => {
  vi.stubGlobal('MediaError', { MEDIA_ERR_NETWORK: 2 });
  for (const method of ['play', 'pause', 'load'] as const)
    vi.spyOn(HTMLMediaElement.prototype, method).mockImplementation(async () => {});
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('a video whose address has expired goes on with the next one, unless that fails as well', () => {
  const renewSource = vi.fn();
  // `error` must be null and not undefined: on mounting, the slide takes anything other than null
  // for a failure and would show the alert at once.
  const createElement = () => Object.assign(document.createElement('video'), { error: null });
  const services = { videos: new VideoElementPool({ createElement }) } as unknown as MediaServices;
  const media = { id: 'a1', kind: 'video', originalUrl: '/a1', alt: 'видео' } as const;
  const slide = (source: string) => (
    <MediaServicesContext value={services}>
      <MediaSlide
        media={media}
        source={source}
        renewSource={renewSource}
        poster={null}
        suppressTap={() => false}
      />
    </MediaServicesContext>
  );
  const video = () => screen.getByLabelText<HTMLVideoElement>('видео');
  const breakOff = () => {
    Object.assign(video(), { error: { code: 2 } });
    fireEvent.error(video());
  };
  const { rerender } = render(slide('/first'));
  video().currentTime = 30;
  breakOff();
  expect(renewSource).toHaveBeenCalledOnce();
  rerender(slide('/second'));
  expect(video().getAttribute('src')).toBe('/second');
  expect(video().currentTime).toBe(30);
  expect(screen.queryByRole('alert')).toBeNull();

  // The position is still 30, where the first break was, so the slide sees no progress and gives
  // up instead of renewing again.
  breakOff();
  expect(renewSource).toHaveBeenCalledOnce();
  expect(screen.getByRole('alert').textContent).toContain('Не удалось воспроизвести видео');
});

test('a place chosen in the video stays chosen while it is still being loaded', () => {
  // So long, "timeupdate" doesn't come.
  const createElement = () => {
    const video = document.createElement('video');
    // A finite duration gives the slider a range of 0 to 60. Without it the maximum would be 0.01
    // and 42 could not be chosen.
    return Object.defineProperties(video, { duration: { value: 60 }, error: { value: null } });
  };
  const services = { videos: new VideoElementPool({ createElement }) } as unknown as MediaServices;
  render(
    <MediaServicesContext value={services}>
      <MediaSlide
        media={{ id: 'a1', kind: 'video', originalUrl: '/a1', alt: 'видео' }}
        source="/a1"
        poster={null}
        suppressTap={() => false}
      />
    </MediaServicesContext>,
  );
  const place = screen.getByLabelText<HTMLInputElement>('Позиция видео');
  fireEvent.input(place, { target: { value: '42' } });
  // What the browser reports when the slider is let go.
  expect(place.value).toBe('42');
});
