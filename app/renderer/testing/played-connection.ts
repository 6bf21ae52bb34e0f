type Listener = (event: object) => void;

const sleep = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));

/** What connects a window with a played service: as slow as the dice fall, and cut now and then. */
export abstract class PlayedConnection {
  isCut = false;
  protected listeners: [name: string, listener: Listener][] = [];
  private heard = Promise.resolve();

  constructor(
    private readonly roll: (sides: number) => number,
    private readonly answer: (name: string, id: string, detail: unknown) => unknown,
  ) {}

  /** The window has heard of the event. */
  protected abstract follow(name: string): void;

  protected readonly on = (name: string, listener: Listener): unknown =>
    this.listeners.push([name, listener]);

  protected async ask(name: string, id: string, detail?: unknown): Promise<unknown> {
    const travel = async () => {
      await sleep([5, 40, 400, 2_000][this.roll(4)]!);
      if (this.isCut) throw new TypeError('Failed to fetch');
    };
    await travel();
    const answer = structuredClone(this.answer(name, id, detail));
    await travel();
    return answer;
  }

  /** Events keep their order; those of an outage are lost. */
  hear(name: string, event: object): void {
    this.heard = this.heard.then(async () => {
      await sleep(20);
      if (this.isCut && name !== 'disconnect') return;
      for (const [wanted, listener] of this.listeners) if (wanted === name) listener(event);
      this.follow(name);
    });
  }

  changeNetwork(): void {
    this.isCut = !this.isCut;
    this.hear(this.isCut ? 'disconnect' : 'realtime:ready', {});
  }
}
