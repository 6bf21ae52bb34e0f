/*
 * Carries the audio of a call over a WebRTC connection that can be replaced while the call goes
 * on. Signals from the other side enter through `receive` and wait in two queues: descriptions are
 * applied one at a time, candidates once there is a remote description. Local offers, answers and
 * candidates leave through `send`. Asynchronous steps remember the peer they began with and
 * compare it with `this.peer` after waiting, so that a dropped connection doesn't disturb its
 * successor.
 */
import type { IceServer } from '@nadri/api-client';
import type { CallSignal } from '../core/realtime-events';

interface CallConnectionOptions {
  iceServers: IceServer[];
  /** Only the caller makes offers. */
  isCaller: boolean;
  /** The microphone, as the other side hears it. */
  localTrack(): { track: MediaStreamTrack; stream: MediaStream } | null;
  send(signal: CallSignal): void;
  onConnected(): void;
  onUnstable(): void;
  onLost(): void;
  onTrack(track: MediaStreamTrack): void;
  /** An answer or offer could not be used. */
  onSignalFailed(error: unknown): void;
}

/** The WebRTC connection of a call. It can be rebuilt while the call goes on. */
export class CallConnection {
  private peer: RTCPeerConnection;
  /**
   * Kept until a remote description is set, since `addIceCandidate` fails without one.
   */
  private candidates: RTCIceCandidateInit[] = [];
  /** Offers and answers in the order they arrived, not applied yet. */
  private descriptions: RTCSessionDescriptionInit[] = [];
  /**
   * Keeps a second loop from running over the queue; new candidates also wait while it is set.
   */
  private isTakingDescriptions = false;
  private isClosed = false;
  /**
   * One callback for each pending `waitUntilConnected`. It removes itself when it is settled.
   */
  private readonly waiting = new Set<(isConnected: boolean) => void>();
  /** Whether the other side has sent an offer since the last call of this method. */
  private hasNewOffer = false;

  constructor(private readonly options: CallConnectionOptions) {
    this.peer = this.createPeer();
  }

  get isConnected(): boolean {
    return this.peer.connectionState === 'connected';
  }

  /**
   * Reading clears the flag, so several offers between two calls count as one.
   */
  takeNewOffer(): boolean {
    const { hasNewOffer } = this;
    this.hasNewOffer = false;
    return hasNewOffer;
  }

  async offer(iceRestart = false): Promise<void> {
    const { peer } = this;
    const offer = await peer.createOffer({ iceRestart });
    // The peer may have been replaced during the wait, and an offer of the old one would not fit
    // the new one.
    if (peer !== this.peer || this.isClosed) return;
    await peer.setLocalDescription(offer);
    if (peer !== this.peer || this.isClosed) return;
    this.options.send({ description: { type: 'offer', sdp: offer.sdp ?? '' } });
  }

  receive({ description, candidate }: CallSignal): void {
    if (description) {
      // Set on arrival, so it holds even if the offer is later skipped or fails.
      if (description.type === 'offer') this.hasNewOffer = true;
      this.descriptions.push(description as RTCSessionDescriptionInit);
      void this.takeDescriptions();
    } else if (candidate) {
      this.candidates.push(candidate as RTCIceCandidateInit);
      // During a run the candidate stays queued, and the run adds it after the last description.
      if (!this.isTakingDescriptions) void this.addCandidates();
    }
  }

  async replaceTrack(track: MediaStreamTrack): Promise<void> {
    const { peer } = this;
    const sender = peer.getSenders().find((one) => one.track?.kind === 'audio');
    try {
      await sender?.replaceTrack(track);
    } catch (error) {
      // A failure on a replaced peer doesn't matter, as the switch is repeated on the new one
      // below.
      if (peer === this.peer) throw error;
    }
    // The connection was rebuilt in the meantime, with the old track.
    if (peer !== this.peer) await this.replaceTrack(track);
  }

  /** Starts a new connection. Pending waits for the old one resolve with false. */
  reset(): void {
    this.drop();
    // Candidates belong to the old connection. Descriptions still queued are kept and go to the
    // new peer.
    this.candidates = [];
    this.peer = this.createPeer();
  }

  close(): void {
    this.isClosed = true;
    this.descriptions = [];
    this.drop();
  }

  waitUntilConnected(timeoutMs: number, signal: AbortSignal): Promise<boolean> {
    if (this.isConnected) return Promise.resolve(true);
    if (signal.aborted || this.isClosed) return Promise.resolve(false);
    return new Promise((resolve) => {
      // Connection, failure, timeout and abort all end here. Timer, listener and entry are removed
      // together, so nothing is left behind whichever comes first.
      const settle = (isConnected: boolean) => {
        clearTimeout(timer);
        signal.removeEventListener('abort', abort);
        this.waiting.delete(settle);
        resolve(isConnected);
      };
      const abort = () => settle(false);
      const timer = setTimeout(abort, timeoutMs);
      signal.addEventListener('abort', abort);
      this.waiting.add(settle);
    });
  }

  private settle(isConnected: boolean): void {
    // Goes over a copy, since each callback deletes itself from the set.
    for (const settle of [...this.waiting]) settle(isConnected);
  }

  private drop(): void {
    // Waits are settled and handlers removed before closing, so that the old peer can't report
    // anything into the call any more.
    this.settle(false);
    this.peer.onconnectionstatechange = null;
    this.peer.onicecandidate = null;
    this.peer.ontrack = null;
    this.peer.close();
  }

  private createPeer(): RTCPeerConnection {
    // Taken out of the options and called on their own, so these callbacks can't rely on `this`.
    const { iceServers, localTrack, send, onTrack, onConnected, onUnstable, onLost } = this.options;
    const peer = new RTCPeerConnection({ iceServers });
    const local = localTrack();
    if (local) peer.addTrack(local.track, local.stream);
    // The end of the candidates is reported as null, which isn't sent.
    peer.onicecandidate = ({ candidate }) => candidate && send({ candidate: candidate.toJSON() });
    peer.ontrack = ({ track }) => {
      if (track.kind === 'audio') onTrack(track);
    };
    peer.onconnectionstatechange = () => {
      const { connectionState } = peer;
      if (connectionState === 'connected') {
        // Runs before the waits are settled, so that what it changes is in place when a waiting
        // caller goes on.
        onConnected();
        this.settle(true);
      } else if (connectionState === 'disconnected') {
        // A disconnected peer can recover by itself, so waits go on here; `failed` ends them.
        onUnstable();
      } else if (connectionState === 'failed') {
        this.settle(false);
        onLost();
      }
    };
    return peer;
  }

  private async takeDescriptions(): Promise<void> {
    if (this.isTakingDescriptions) return;
    this.isTakingDescriptions = true;
    try {
      // Descriptions that arrive during an `await` are picked up by the same loop. With offers A
      // and B queued, A is skipped and B is applied.
      for (let next = this.descriptions.shift(); next; next = this.descriptions.shift()) {
        // A newer offer replaces this one.
        if (next.type === 'offer' && this.descriptions.some(({ type }) => type === 'offer')) continue;
        // Read anew in each round: after a reset the remaining descriptions go to the new peer.
        const { peer } = this;
        try {
          await this.apply(peer, next);
        } catch (error) {
          // A failure is reported and the loop goes on with the next description.
          if (peer === this.peer && !this.isClosed) this.options.onSignalFailed(error);
        }
      }
    } finally {
      this.isTakingDescriptions = false;
    }
    await this.addCandidates();
  }

  private async apply(peer: RTCPeerConnection, description: RTCSessionDescriptionInit): Promise<void> {
    await peer.setRemoteDescription(description);
    if (description.type !== 'offer' || peer !== this.peer || this.isClosed) return;
    const answer = await peer.createAnswer();
    await peer.setLocalDescription(answer);
    if (peer !== this.peer || this.isClosed) return;
    this.options.send({ description: { type: 'answer', sdp: answer.sdp ?? '' } });
  }

  /** A refused candidate doesn't stop the others. */
  private async addCandidates(): Promise<void> {
    const { peer } = this;
    if (this.isClosed || !peer.remoteDescription) return;
    // `splice(0)` empties the queue at once, so that another run during the waits can't add a
    // candidate twice.
    for (const candidate of this.candidates.splice(0)) {
      await peer.addIceCandidate(candidate).catch((error) => {
        if (peer === this.peer && !this.isClosed) console.warn('[calls] a candidate was refused', error);
      });
    }
  }
}
