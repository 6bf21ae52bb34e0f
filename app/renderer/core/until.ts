interface Store {
  subscribe(listener: () => void): () => void;
}

/** Resolves once this holds: it is asked now, and after each change of the stores. */
export function until(holds: () => boolean, stores: readonly Store[]): Promise<void> {
  return new Promise((resolve) => {
    const look = () => {
      if (!holds()) return;
      for (const stop of stops) stop();
      resolve();
    };
    const stops = stores.map((store) => store.subscribe(look));
    look();
  });
}
