/*
 * Registers shared screens with the telemetry service and runs one collector for each registered
 * stream. A start call reserves a key in the measurements map, posts a registration, and on
 * success builds a collector, queues its opening events and starts it. Stops, layer changes,
 * reconnects and video elements reach that collector through the same key. Stopping may come
 * before registration has finished, so the map entry also tells whether the stream is still
 * wanted. Failed registrations are swallowed, leaving callers undisturbed.
 */
import { STREAM_TELEMETRY_SCHEMA_VERSION as schemaVersion } from '@nadri/shared/telemetry/stream-telemetry';
import { isPlainRecord } from '@nadri/shared/values';
import type { AccountServices } from '../../core/account-services';
import type { PlatformAdapter } from '../../platform/platform';
import type { ReceivedStream, SentStream, StreamingTelemetry, StreamLayer } from '../streaming-telemetry';
import { buildTelemetryRuntime } from './client-metrics';
import {
  type CollectedStream,
  type StreamIds,
  StreamingTelemetryCollector,
} from './streaming-telemetry-collector';

/**
 * A request that takes longer is aborted and its promise rejects, so a silent service can't hold a
 * registration open.
 */
const REQUEST_LIMIT_MS = 4_000;
/**
 * The prefixes keep both roles apart in one map, even for the same track id.
 */
const SENDER = 'sender:';
const VIEWER = 'viewer:';

interface TelemetryServices {
  readonly account: Pick<AccountServices, 'fetch' | 'accessToken'>;
  readonly baseUrl: string;
  readonly platform: Pick<PlatformAdapter, 'getTelemetryDiagnostics' | 'getResourceMetrics'>;
}

/** A stream that is measured, or about to be. */
interface Measurement {
  /** Null until the service has registered the stream. */
  collector: StreamingTelemetryCollector | null;
}

export class AccountStreamingTelemetry implements StreamingTelemetry {
  private readonly measurements = new Map<string, Measurement>();
  /** By track; the stage may show a stream before it is registered. */
  private readonly videoElements = new Map<string, HTMLVideoElement>();

  constructor(private readonly services: TelemetryServices) {}

  startSender({ channelId, voiceSessionId, trackSid, track, requested, senderParameters }: SentStream): void {
    const where = { channelId, voiceSessionId, source: 'screen', trackSid };
    // Not awaited, so the caller goes on at once while registration runs.
    void this.measure(
      `${SENDER}${trackSid ?? 'screen'}`,
      { role: 'sender', trackSid, track, requested, senderParameters },
      ['sessions', { ...where, requested }],
      (collector) => {
        const details = { track_sid: trackSid ?? null, source: 'screen' };
        collector.queueEvent('STREAM_STARTED', {
          channel_id: channelId,
          voice_session_id: voiceSessionId,
          ...details,
        });
        collector.queueEvent('PUBLICATION_CHANGED', { status: 'published', ...details });
      },
    );
  }

  stopSender(trackSid?: string): void {
    // A share started without a track id is kept under "sender:screen". If it is later stopped
    // with an id, that key is not found and the first sender entry is stopped instead.
    const key = `${SENDER}${trackSid ?? 'screen'}`;
    // Only one screen is shared at a time.
    const other = [...this.measurements.keys()].find((one) => one.startsWith(SENDER));
    this.stop(this.measurements.has(key) ? key : other);
  }

  startViewer(stream: ReceivedStream): void {
    const { channelId, senderUserId, voiceSessionId, trackSid, track } = stream;
    // Without an id there is no key under which a later stop or layer change could find the
    // stream.
    if (!trackSid) return;
    const requested = { requested_layer: stream.requestedLayer, selected_layer: stream.selectedLayer };
    void this.measure(
      VIEWER + trackSid,
      { role: 'viewer', trackSid, track, requested },
      ['viewers', { channelId, senderUserId, voiceSessionId, trackSid }],
      (collector) => {
        const details = { channel_id: channelId, track_sid: trackSid, source: 'screen' };
        // The element may have been reported while registration was running; it was remembered in
        // the map and is handed over here.
        collector.videoElement = this.videoElements.get(trackSid) ?? null;
        collector.queueEvent('VIEWER_JOINED', { ...details, voice_session_id: voiceSessionId });
        collector.queueEvent('TRACK_SUBSCRIBED', { ...details, ...requested });
      },
    );
  }

  stopViewer(trackSid: string | undefined): void {
    this.stop(VIEWER + trackSid);
  }

  observeRenderElement(trackSid: string | undefined, element: HTMLVideoElement | null): void {
    if (!trackSid) return;
    if (element) this.videoElements.set(trackSid, element);
    else this.videoElements.delete(trackSid);
    // The collector exists only after registration. Null is passed on as well, so that it lets go
    // of an element that no longer shows the stream.
    const collector = this.measurements.get(VIEWER + trackSid)?.collector;
    if (collector) collector.videoElement = element;
  }

  updateViewerLayer(trackSid: string | undefined, layer: StreamLayer): void {
    this.measurements.get(VIEWER + trackSid)?.collector?.requestLayer(layer);
  }

  recordReconnect(status: 'started' | 'succeeded' | 'disconnected'): void {
    // Streams still being registered have no collector yet, and the event is not kept for them.
    for (const { collector } of this.measurements.values()) collector?.queueEvent('RECONNECT', { status });
  }

  private async measure(
    key: string,
    stream: CollectedStream,
    [path, registration]: [path: string, body: object],
    opened: (collector: StreamingTelemetryCollector) => void,
  ): Promise<void> {
    if (!this.services.account.accessToken || this.measurements.has(key)) return;
    const measurement: Measurement = { collector: null };
    // Entered before the first await, so a second start with the same key returns early instead of
    // registering twice.
    this.measurements.set(key, measurement);
    const ids = await this.register(path, { role: stream.role, ...registration }).catch(() => null);
    // Compares the object, not just the key: if the stream was stopped and started again
    // meanwhile, the key exists but belongs to the newer measurement, which must be left alone.
    const isWanted = this.measurements.get(key) === measurement;
    if (!ids) {
      // Removing the entry lets a later start try again.
      if (isWanted) this.measurements.delete(key);
      return;
    }
    const collector = new StreamingTelemetryCollector(ids, stream, {
      platform: this.services.platform,
      // Read at each call, so signing out takes effect on a collector that is already running.
      canUpload: () => this.services.account.accessToken !== null,
      post: ({ streamSessionId, participantId }, action, body) =>
        this.post(
          `sessions/${encodeURIComponent(streamSessionId)}/participants/${encodeURIComponent(participantId)}/${action}`,
          body,
        ),
    });
    measurement.collector = collector;
    opened(collector);
    // A stream stopped during registration is already known to the service, so its collector still
    // gets the opening events and is then stopped rather than dropped.
    if (isWanted) collector.start();
    else void collector.stop();
  }

  private stop(key: string | undefined): void {
    if (key === undefined) return;
    // During registration the collector is null and only the entry is removed; measure notices
    // that when the answer arrives.
    void this.measurements.get(key)?.collector?.stop();
    this.measurements.delete(key);
  }

  private async register(path: string, body: object): Promise<StreamIds | null> {
    // Diagnostics are optional: if they can't be read, the stream is registered without them.
    const diagnostics = await this.services.platform.getTelemetryDiagnostics().catch(() => ({}));
    const answer = await this.post(path, {
      schemaVersion,
      ...body,
      runtime: buildTelemetryRuntime(diagnostics),
    });
    if (!isPlainRecord(answer)) return null;
    const { streamSessionId, participantId } = answer;
    if (typeof streamSessionId !== 'string' || typeof participantId !== 'string') return null;
    return { streamSessionId, participantId };
  }

  private async post(path: string, body: object): Promise<unknown> {
    const { account, baseUrl } = this.services;
    if (!account.accessToken) throw new Error('streaming telemetry unauthorized');
    const response = await account.fetch(`${baseUrl}/streaming-telemetry/${path}`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(REQUEST_LIMIT_MS),
    });
    if (!response.ok) throw new Error(`streaming_telemetry_http_${response.status}`);
    // A successful answer without valid JSON becomes null. Registration treats that as a failure.
    return response.json().catch(() => null);
  }
}
