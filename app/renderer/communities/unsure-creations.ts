import { ApiError } from '@nadri/api-client';

interface Named {
  readonly id: string;
  readonly name: string;
}

/**
 * Repeats a creation after a lost response without creating a second one. The service recognises no repeat, so what was
 * created is looked for by its name.
 */
export class UnsureCreations {
  /** What there was before each creation whose outcome is unknown. */
  private readonly knownBefore = new Map<string, ReadonlySet<string>>();

  async run<Item extends Named>(
    place: string,
    fields: { readonly name: string },
    known: readonly Item[],
    read: () => Promise<readonly Item[]>,
    create: () => Promise<Item>,
  ): Promise<Item> {
    // With other fields it is another creation.
    const key = JSON.stringify([place, fields]);
    const before = this.knownBefore.get(key);
    const created = before && (await read()).find(({ id, name }) => name === fields.name && !before.has(id));
    if (!before) this.knownBefore.set(key, new Set(known.map(({ id }) => id)));
    try {
      const item = created ?? (await create());
      this.knownBefore.delete(key);
      return item;
    } catch (error) {
      if (error instanceof ApiError && error.status < 500) this.knownBefore.delete(key);
      throw error;
    }
  }
}
