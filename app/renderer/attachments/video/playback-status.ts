import { API_ORIGIN } from '@nadri/shared/configuration';
import type { DesktopImageViewerOpenPayload } from '../../../src/bridge/types';
import { absoluteApiUrl } from '../../core/service-url';
import type { MediaServices } from '../media-services';

const FIRST_WAIT_MS = 1500;
const LONGEST_WAIT_MS = 10_000;
const POLLS_OF_EQUAL_WAIT = 8;
const MOST_POLLS = 240;
/** Opening the viewer waits no longer than this for the status of other videos. */
const REFRESH_LIMIT_MS = 1000;

export interface VideoPlaybackStatus {
  readonly status: 'pending' | 'processing' | 'ready' | 'failed';
  readonly failureKind?: string;
  readonly playbackUrl?: string;
  readonly posterUrl?: string;
  readonly width?: number;
  readonly height?: number;
}

type StatusServices = Pick<MediaServices, 'fetch'>;

/** The account's token may only be sent to such an address. */
export function isServiceAttachment(url: string | undefined): boolean {
  if (!url || !URL.canParse(url)) return false;
  const { origin, username, password, pathname } = new URL(url);
  return (
    origin === new URL(API_ORIGIN).origin && !username && !password && pathname.startsWith('/attachments/')
  );
}

async function askStatus(url: string, { fetch }: StatusServices, signal: AbortSignal) {
  const response = await fetch(`${url}/playback-status`, {
    cache: 'no-store',
    credentials: 'include',
    signal,
  });
  if (!response.ok) throw new Error(`Playback status ${response.status}`);
  return (await response.json()) as VideoPlaybackStatus;
}

/** Follows the service's preparation of a video, ever more slowly, for about 36 minutes. Returns a stop function. */
export function pollPlaybackStatus(
  url: string,
  services: StatusServices,
  onStatus: (status: VideoPlaybackStatus) => void,
): () => void {
  const end = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const poll = async (count: number): Promise<void> => {
    try {
      const answer = await askStatus(url, services, end.signal);
      if (end.signal.aborted) return;
      onStatus(answer);
      if (answer.status === 'ready' || answer.status === 'failed') return;
    } catch {
      // The next poll may succeed.
    }
    if (end.signal.aborted || count >= MOST_POLLS) return;
    const wait = Math.min(LONGEST_WAIT_MS, FIRST_WAIT_MS * Math.ceil(count / POLLS_OF_EQUAL_WAIT));
    timer = setTimeout(poll, wait, count + 1);
  };
  void poll(1);
  return () => {
    end.abort();
    clearTimeout(timer);
  };
}

/** Brings the other videos up to date before they are handed to the viewer window; late responses are ignored. */
export async function refreshVideos(
  { images, activeIndex }: DesktopImageViewerOpenPayload,
  services: StatusServices,
): Promise<void> {
  const signal = AbortSignal.timeout(REFRESH_LIMIT_MS);
  const others = images.filter(({ kind }, index) => kind === 'video' && index !== activeIndex);
  const answers = others.map(async (video) => {
    if (!isServiceAttachment(video.url)) return;
    const { status, playbackUrl, posterUrl } = await askStatus(video.url, services, signal);
    if (status !== 'ready' || signal.aborted) return;
    video.playbackUrl = absoluteApiUrl(playbackUrl) ?? video.playbackUrl;
    video.posterUrl = absoluteApiUrl(posterUrl) ?? video.posterUrl;
  });
  await Promise.allSettled(answers);
}
