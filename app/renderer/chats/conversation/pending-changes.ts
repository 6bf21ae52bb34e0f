import type { Message } from '../../content/message';

/** Null once the change has served its time. */
type Change = (message: Message) => Message | null;

interface Overlay {
  readonly ids: ReadonlySet<string>;
  readonly change: Change;
  /** The same result for the same message, so that its row is drawn once. */
  readonly made: WeakMap<Message, Message>;
}

/**
 * Changes that the user sees before the service has made them. They lie over the history and never touch it, so a
 * refresh meanwhile loses nothing, and taking one back leaves everything else as it is.
 */
export class PendingChanges {
  private readonly overlays = new Set<Overlay>();

  constructor(private readonly changed: () => void) {}

  get isEmpty(): boolean {
    return this.overlays.size === 0;
  }

  /** The returned function takes the change away: it has failed, or the history has it now. */
  add(ids: readonly string[], change: Change): () => void {
    const overlay = { ids: new Set(ids), change, made: new WeakMap<Message, Message>() };
    this.overlays.add(overlay);
    this.changed();
    return () => {
      if (this.overlays.delete(overlay)) this.changed();
    };
  }

  /** Like `add`, for given fields. Once the history brings another value for one of them, the change is dropped. */
  set(message: Message, fields: Partial<Message>): () => void {
    // The service may describe the same mentions in another way; those of a text change with it.
    const names = (Object.keys(fields) as (keyof Message)[]).filter(
      (name) => name !== 'mentions' || fields.text === undefined,
    );
    const differs = (other: Partial<Message>) => (name: keyof Message) =>
      JSON.stringify(other[name]) !== JSON.stringify(message[name]);
    if (!names.some(differs(fields))) return () => {};
    const isOutdated = (current: Message) => names.some(differs(current));
    return this.add([message.id], (current) => (isOutdated(current) ? null : { ...current, ...fields }));
  }

  apply(messages: readonly Message[]): readonly Message[] {
    if (this.isEmpty) return messages;
    const overlays = [...this.overlays];
    return messages.map((message) => {
      let shown = message;
      for (const overlay of overlays) {
        if (!overlay.ids.has(message.id)) continue;
        const made = overlay.made.get(shown) ?? overlay.change(shown);
        if (!made) {
          this.overlays.delete(overlay);
          continue;
        }
        overlay.made.set(shown, made);
        shown = made;
      }
      return shown;
    });
  }
}
