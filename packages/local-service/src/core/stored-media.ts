import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

/** A file of the package's folder "media", which lies beside the source as well as beside the built service. */
export function storedMedia(name: string): string {
  const places = ['../media/', '../../media/'].map((folder) =>
    fileURLToPath(new URL(folder + name, import.meta.url)),
  );
  return places.find((place) => existsSync(place)) ?? name;
}
