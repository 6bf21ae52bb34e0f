import type { LocalVideoTrack, RemoteTrack } from 'livekit-client';

interface MeasuredStream {
  readonly channelId: string;
  readonly voiceSessionId: string;
  readonly trackSid: string | undefined;
}

export interface SentStream extends MeasuredStream {
  readonly track: LocalVideoTrack;
  /** What the user has asked for. */
  readonly requested: Readonly<Record<string, string | number | null>>;
  readonly senderParameters: RTCRtpSendParameters | undefined;
}

export interface ReceivedStream extends MeasuredStream {
  readonly senderUserId: string;
  readonly track: RemoteTrack;
  readonly requestedLayer: string;
  readonly selectedLayer: string;
}

/** The quality of a received stream that the user has chosen. */
export interface StreamLayer {
  readonly requestedLayer: string;
  readonly selectedLayer: string;
  readonly reason: 'view_request' | 'active_screen_view';
}

/** Measures shared screens at both ends. Returns at once and never fails its callers. */
export interface StreamingTelemetry {
  startSender(stream: SentStream): void;
  stopSender(trackSid: string | undefined): void;
  startViewer(stream: ReceivedStream): void;
  stopViewer(trackSid: string | undefined): void;
  /** Null when the element no longer shows the stream. */
  observeRenderElement(trackSid: string | undefined, element: HTMLVideoElement | null): void;
  updateViewerLayer(trackSid: string | undefined, layer: StreamLayer): void;
  recordReconnect(status: 'started' | 'succeeded' | 'disconnected'): void;
}
