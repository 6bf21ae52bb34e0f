/*
 * Runs the measuring of one registered stream from `start` to `stop`. Timers take samples and
 * start uploads independently; the three queues between them hold the records, and their total
 * length is bounded. An upload takes the queues away whole and puts them back in front if the
 * request fails. Stopping ends the sampling first, then queues the closing events, uploads what is
 * left and finally tells the service that the participant has left.
 */
import {
  type StreamTelemetryEventName,
  type StreamTelemetryRole,
  STREAM_TELEMETRY_SCHEMA_VERSION as schemaVersion,
} from '@nadri/shared/telemetry/stream-telemetry';
import type { Metrics } from '../../core/rtc-stats';
import { SingleRun } from '../../core/single-run';
import type { StreamLayer } from '../streaming-telemetry';
import { type ClientFigures, sampleResourceMetrics, type UploadCounters } from './client-metrics';
import { Rates } from './rates';
import { StreamChanges } from './stream-changes';
import { type MeasuredTrack, sampleSenderMetrics, sampleViewerMetrics } from './stream-metrics';

const SAMPLE_INTERVAL_MS = 1_000;
const UPLOAD_INTERVAL_MS = 5_000;
/**
 * Counts the records of all three queues together. A complete sample adds two, so without events
 * this holds about 90 seconds of samples.
 */
const MOST_RECORDS = 180;

/** The service's ids for a registered stream and the participant who measures it. */
export interface StreamIds {
  readonly streamSessionId: string;
  readonly participantId: string;
}

export interface CollectedStream {
  readonly role: StreamTelemetryRole;
  readonly trackSid: string | undefined;
  readonly track: MeasuredTrack;
  readonly requested: Metrics;
  readonly senderParameters?: RTCRtpSendParameters | undefined;
}

interface CollectorServices {
  readonly platform: ClientFigures;
  /** False while nobody is signed in; then records wait. */
  canUpload(): boolean;
  /** `action` is "batches" or "leave". */
  post(ids: StreamIds, action: string, body: object): Promise<unknown>;
}

type Queues = Record<'timeline' | 'events' | 'resources', object[]>;

/** Measures one stream each second and uploads the records in batches. */
export class StreamingTelemetryCollector {
  /** Shows the received stream. */
  videoElement: HTMLVideoElement | null = null;
  /**
   * Origin of `monotonicMs`, so the distance between records stays right even if the system clock
   * is changed.
   */
  private readonly startedAt = performance.now();
  private readonly rates = new Rates();
  private readonly changes: StreamChanges;
  private readonly counters: UploadCounters = {
    batchesSent: 0,
    batchesFailed: 0,
    recordsDropped: 0,
    queueSaturationCount: 0,
    lastSuccessfulUploadMs: null,
    lastPayloadBytes: 0,
    lastRequestDurationMs: 0,
  };
  /**
   * Replaced as a whole by each upload that sends something, so a reference held across an await
   * may point to the former queues.
   */
  private queues: Queues = { timeline: [], events: [], resources: [] };
  /**
   * One count shared by the three queues, which lets their records be put back in one order.
   * Dropped records leave gaps.
   */
  private sequence = 0;
  private batchSequence = 0;
  private readonly uploads = new SingleRun(() => this.upload());
  private isStopped = false;
  private readonly timers: ReturnType<typeof setInterval>[] = [];

  constructor(
    private readonly ids: StreamIds,
    private readonly stream: CollectedStream,
    private readonly services: CollectorServices,
  ) {
    const { role, trackSid = null } = stream;
    // Changes found in the samples and layer requests both come back through this callback as
    // ordinary events.
    this.changes = new StreamChanges(role, trackSid, (name, details) => this.queueEvent(name, details));
  }

  start(): void {
    this.timers.push(
      setInterval(() => void this.sample(), SAMPLE_INTERVAL_MS),
      setInterval(() => void this.uploads.join(), UPLOAD_INTERVAL_MS),
    );
    // The first interval fires only after a second, so one sample is taken at once.
    void this.sample();
  }

  async stop(): Promise<void> {
    // Set before anything else, so that a sample still waiting for its figures adds nothing behind
    // the closing events.
    this.isStopped = true;
    for (const timer of this.timers) clearInterval(timer);
    const { role, trackSid: track_sid = null } = this.stream;
    const status = 'LEFT';
    const isSender = role === 'sender';
    this.queueEvent(isSender ? 'STREAM_STOPPED' : 'VIEWER_LEFT', { status, track_sid, source: 'screen' });
    if (!isSender) this.queueEvent('TRACK_UNSUBSCRIBED', { track_sid, source: 'screen' });
    // An upload under way lacks these events.
    await this.uploads.run();
    // The service notices by itself when somebody is gone.
    await this.services.post(this.ids, 'leave', { status }).catch(() => {});
  }

  queueEvent(eventName: StreamTelemetryEventName, details: Metrics): void {
    this.queue('events', { eventName, details });
  }

  requestLayer(layer: StreamLayer): void {
    this.changes.requestLayer(layer);
  }

  private async sample(): Promise<void> {
    const { rates, videoElement, services } = this;
    const { role, track, requested, senderParameters } = this.stream;
    const metrics =
      role === 'sender'
        ? await sampleSenderMetrics({ track, requested, senderParameters, rates })
        : await sampleViewerMetrics({ track, requested, videoElement, rates });
    // Checked after each await, since `stop` may have run in the meantime.
    if (this.isStopped) return;
    this.queue('timeline', { metrics });
    const resources = await sampleResourceMetrics(services.platform, this.counters);
    if (this.isStopped) return;
    this.queue('resources', { metrics: resources });
    // Comes last, so events found in a sample get higher sequence numbers than the sample itself.
    this.changes.read(metrics, requested);
  }

  private queue(name: keyof Queues, content: object): void {
    this.queues[name].push({
      schemaVersion,
      timestampUtc: new Date().toISOString(),
      monotonicMs: performance.now() - this.startedAt,
      ...this.ids,
      role: this.stream.role,
      sequence: this.sequence++,
      ...content,
    });
    this.trim();
  }

  /** Events are the most useful, so they are dropped last. */
  private trim(): void {
    const { timeline, events, resources } = this.queues;
    while (timeline.length + events.length + resources.length > MOST_RECORDS) {
      // Takes the oldest record of the first queue that has one. With 100 timeline, 70 resource
      // and 11 event records the total is 181, and one timeline record goes.
      (timeline.shift() ?? resources.shift()) || events.shift();
      this.counters.recordsDropped += 1;
      this.counters.queueSaturationCount += 1;
    }
  }

  private async upload(): Promise<void> {
    const { counters, queues } = this;
    const isEmpty = Object.values(queues).every(({ length }) => length === 0);
    if (!this.services.canUpload() || isEmpty) return;
    // Swapped before the request, so records made while it runs collect in new queues and are not
    // lost or sent twice.
    this.queues = { timeline: [], events: [], resources: [] };
    // The number grows with each attempt, so records sent again after a failure travel under a new
    // one. The counters show the state before this request.
    const batch = {
      schemaVersion,
      ...this.ids,
      role: this.stream.role,
      batchSequence: this.batchSequence++,
      ...queues,
      clientCounters: {
        batches_sent: counters.batchesSent,
        batches_failed: counters.batchesFailed,
        records_dropped: counters.recordsDropped,
        queue_saturation_count: counters.queueSaturationCount,
        last_payload_bytes: counters.lastPayloadBytes,
        last_request_duration_ms: counters.lastRequestDurationMs,
      },
    };
    // Set after the batch is built, which therefore carries the size of the previous one.
    counters.lastPayloadBytes = JSON.stringify(batch).length;
    const sentAt = Date.now();
    try {
      await this.services.post(this.ids, 'batches', batch);
      counters.batchesSent += 1;
      counters.lastSuccessfulUploadMs = Date.now();
    } catch {
      counters.batchesFailed += 1;
      for (const name of ['timeline', 'events', 'resources'] as const) {
        // `this.queues` already holds the newer records here. Putting the old ones in front keeps
        // the order: 1 and 2 before a newer 3.
        this.queues[name].unshift(...queues[name]);
      }
      // Old and new records together may exceed the limit.
      this.trim();
    }
    counters.lastRequestDurationMs = Date.now() - sentAt;
  }
}
