import { ApiError } from '@nadri/api-client';

interface Named {
  readonly id: string;
  readonly name: string;
}

interface Creation<Item> {
  /** Two creations of the same fields in the same place are one that is tried again. */
  readonly place: string;
  readonly fields: { readonly name: string };
  /** What is there before, as far as this page knows. */
  readonly known: readonly Item[];
  /** Asks the service what is there. */
  read(): Promise<readonly Item[]>;
  create(): Promise<Item>;
}

/**
 * Repeats a creation after a lost response without creating a second one. The service recognises no repeat, so what was
 * created is looked for by its name.
 */
export class UnsureCreations {
  /** The ids of what was there before each creation whose outcome is unknown. */
  private readonly knownBefore = new Map<string, ReadonlySet<string>>();

  async run<Item extends Named>({ place, fields, known, read, create }: Creation<Item>): Promise<Item> {
    const key = JSON.stringify([place, fields]);
    const before = this.knownBefore.get(key);
    const created = before && (await read()).find(({ id, name }) => name === fields.name && !before.has(id));
    if (!before) this.knownBefore.set(key, new Set(known.map(({ id }) => id)));
    try {
      const item = created ?? (await create());
      this.knownBefore.delete(key);
      return item;
    } catch (error) {
      const isRefused = error instanceof ApiError && error.status < 500;
      if (isRefused) this.knownBefore.delete(key);
      throw error;
    }
  }
}
