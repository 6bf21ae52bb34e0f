/** A message with files that this page is sending. */
export interface RunningUpload {
  /** Its account and chat. */
  readonly place: string;
  readonly messageId: string;
  /** Nobody waits for it: files that a user sends now go first. */
  readonly isUnattended: boolean;
  readonly controller: AbortController;
  readonly work: Promise<unknown>;
}

interface Cancellation {
  readonly place: string;
  /** Without it all messages of the chat are taken back. */
  readonly onlyId: string | undefined;
  readonly work: Promise<unknown>;
}

const isMeant = ({ place, onlyId }: Omit<Cancellation, 'work'>, one: { place: string; messageId: string }) =>
  one.place === place && (!onlyId || one.messageId === onlyId);

/** The messages with files that the page is just sending, and those that its user takes back. */
export class RunningUploads {
  /** In each chat the last one goes up; another waits until the files of that earlier message are through. */
  private running: readonly RunningUpload[] = [];
  private cancellations: readonly Cancellation[] = [];
  /** By account and chat. */
  private readonly chatEnds = new Map<string, AbortController>();

  /** The signal ends the upload. */
  async run<T>(
    message: Pick<RunningUpload, 'place' | 'messageId' | 'isUnattended'>,
    send: (signal: AbortSignal) => Promise<T>,
  ): Promise<T> {
    const controller = new AbortController();
    const work = send(controller.signal);
    const upload = { ...message, controller, work };
    this.running = [...this.running, upload];
    try {
      return await work;
    } finally {
      this.running = this.running.filter((one) => one !== upload);
    }
  }

  /** What goes up in the chat. */
  find(place: string): RunningUpload | undefined {
    return this.running.findLast((one) => one.place === place);
  }

  stopUnattended(): void {
    for (const { isUnattended, controller } of this.running) if (isUnattended) controller.abort();
  }

  /** Aborted when all messages of the chat are taken back, also those that still wait for their turn. */
  chatSignal(place: string): AbortSignal {
    const controller = this.chatEnds.get(place) ?? new AbortController();
    this.chatEnds.set(place, controller);
    return controller.signal;
  }

  /** Ends what is meant; `cancel` is given a promise that settles when it has ended. */
  async takeBack<T>(
    place: string,
    onlyId: string | undefined,
    cancel: (ended: Promise<unknown>) => Promise<T>,
  ): Promise<T> {
    const meant = this.running.filter((one) => isMeant({ place, onlyId }, one));
    for (const { controller } of meant) controller.abort();
    if (!onlyId) {
      this.chatEnds.get(place)?.abort();
      this.chatEnds.delete(place);
    }
    const work = cancel(Promise.allSettled(meant.map((one) => one.work)));
    const cancellation = { place, onlyId, work };
    this.cancellations = [...this.cancellations, cancellation];
    try {
      return await work;
    } finally {
      this.cancellations = this.cancellations.filter((one) => one !== cancellation);
    }
  }

  /** While a message is being taken back: what settles when that is over. */
  cancellationOf(place: string, messageId: string): Promise<unknown> | undefined {
    const found = this.cancellations.find((one) => isMeant(one, { place, messageId }));
    return found && Promise.allSettled([found.work]);
  }
}
