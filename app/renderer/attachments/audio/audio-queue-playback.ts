interface ActiveQueue {
  readonly queueId: string;
  readonly attachmentIds: readonly string[];
  readonly index: number;
}

/** Which message's audio files play one after the other. */
export class AudioQueuePlayback {
  private active: ActiveQueue | null = null;

  get snapshot(): ActiveQueue | null {
    return this.active;
  }

  start(queueId: string, attachmentIds: readonly string[], attachmentId: string): boolean {
    const index = attachmentIds.indexOf(attachmentId);
    if (index < 0) return false;
    this.active = { queueId, attachmentIds: [...attachmentIds], index };
    return true;
  }

  /** The attachment has ended or failed. Without `handled`, it was not its turn. */
  advance(queueId: string, attachmentId: string): { handled: boolean; nextId?: string } {
    const { active } = this;
    if (active?.queueId !== queueId || active.attachmentIds[active.index] !== attachmentId) {
      return { handled: false };
    }
    const index = active.index + 1;
    const nextId = active.attachmentIds[index];
    this.active = nextId === undefined ? null : { ...active, index };
    return { handled: true, ...(nextId !== undefined && { nextId }) };
  }

  stop(queueId: string): void {
    if (this.active?.queueId === queueId) this.active = null;
  }

  /** The message has changed: the queue stays with what is playing. */
  reconcile(queueId: string, attachmentIds: readonly string[]): void {
    const { active } = this;
    if (active?.queueId !== queueId) return;
    const playing = active.attachmentIds[active.index];
    if (playing === undefined || !this.start(queueId, attachmentIds, playing)) this.active = null;
  }
}

export const audioQueuePlayback = new AudioQueuePlayback();
