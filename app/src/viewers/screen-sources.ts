/*
 * Lists what can be shared and keeps one choice in memory until a capture request takes it.
 * select() stores the choice; answer() takes it away, checks the request and looks the source up
 * again, so a choice serves at most one request, and only while its source is still listed.
 */
import type { CaptureRequest, DesktopPlatform } from '@nadri/desktop-platform/platform';
import type { DisplayMediaSource } from '../bridge/types';
import type { ScreenSourceService } from '../host-services';

const THUMBNAIL = { width: 320, height: 180 };

/** The screens and windows that can be shared, and the user's choice among them for the next capture. */
export class ScreenSources implements ScreenSourceService {
  private selection: { sourceId: string; systemAudio: boolean } | null = null;

  constructor(private readonly platform: Pick<DesktopPlatform, 'app' | 'capture'>) {}

  async list(): Promise<DisplayMediaSource[]> {
    const sources = await this.platform.capture.listSources({ thumbnail: THUMBNAIL });
    // A source whose id has neither known prefix is dropped: 'screen:1' stays, 'tab:1' becomes an
    // empty array and vanishes.
    return sources.flatMap(({ id, name, thumbnail, appIcon }) => {
      const type = displayMediaSourceType(id);
      return type ? [{ id, type, name, thumbnail, appIcon }] : [];
    });
  }

  select(sourceId: string | null, systemAudio: unknown): void {
    // Elsewhere the stored systemAudio is false, whatever the caller asks for.
    const canCaptureAudio = this.platform.app.os === 'win32';
    this.selection = sourceId ? { sourceId, systemAudio: systemAudio === true && canCaptureAudio } : null;
  }

  async answer(request: CaptureRequest): Promise<{ sourceId: string; systemAudio: boolean } | null> {
    const { selection } = this;
    // Cleared before the checks and the await, so a refused request uses the choice up as well.
    this.selection = null;
    if (!selection || !request.userGesture || !request.videoRequested) return null;
    const sources = await this.platform.capture.listSources({ thumbnail: null });
    if (!sources.some(({ id }) => id === selection.sourceId)) return null;
    return { ...selection, systemAudio: selection.systemAudio && request.audioRequested };
  }
}

function displayMediaSourceType(id: string): DisplayMediaSource['type'] | null {
  if (id.startsWith('screen:')) return 'screen';
  return id.startsWith('window:') ? 'window' : null;
}
