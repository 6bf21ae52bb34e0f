/** The quality that the user wishes for a shared screen. */
export interface ScreenShareSettings {
  readonly profile: 'presentation' | 'game' | 'custom';
  readonly resolution: '720p' | '1080p' | '1440p' | 'source';
  readonly frameRate: 5 | 15 | 30 | 60;
  readonly videoBitrateKbps: number;
  readonly audioBitrateKbps: number;
  readonly systemAudio: boolean;
  readonly optimization: 'detail' | 'motion';
}

export interface ScreenShareRequest extends ScreenShareSettings {
  /** A screen or window of the platform's list, or "browser" where the browser itself asks. */
  readonly sourceId: string;
}

/** What a running share really has. */
export interface ScreenShareInfo {
  readonly profile: ScreenShareSettings['profile'];
  readonly width: number | null;
  readonly height: number | null;
  readonly frameRate: number | null;
  readonly videoBitrateKbps: number;
  readonly systemAudio: boolean;
  readonly warning: string | null;
}
