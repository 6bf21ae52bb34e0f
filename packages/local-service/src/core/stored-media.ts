import { existsSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

/** The path of a file in the package's folder "media". Works from the source and from the built service. */
export function storedMedia(name: string): string {
  const places = ['../media/', '../../media/'].map((folder) =>
    fileURLToPath(new URL(folder + name, import.meta.url)),
  );
  return places.find((place) => existsSync(place)) ?? name;
}
