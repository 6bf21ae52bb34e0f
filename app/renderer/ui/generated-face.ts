import { BLINK_GROUPS } from './face-motion';

const GROUNDS = 6;

/** Drawn as lines on a field of 40 × 40; a point is a line without length. */
const EYES = [
  'M15 18h.01M25 18h.01',
  'M13 19q2-3 4 0M23 19q2-3 4 0',
  'M15 16v4M25 16v4',
  'M15 18h.01M23 18h4',
  'M13 17q2 3 4 0M23 17q2 3 4 0',
];
const MOUTHS = ['M15 25q5 4.5 10 0', 'M16 25q4 3 8 0', 'M17 26h6', 'M16 25q5 3.5 8-.5', 'M18 25.5q2 2 4 0'];

/** The same face for the same user id, on every device. */
export function facePartsOf(userId: string) {
  // FNV-1a: neighbouring ids get unlike faces.
  let hash = 0x811c9dc5;
  for (const character of userId) {
    hash = Math.imul(hash ^ character.codePointAt(0)!, 0x01000193) >>> 0;
  }
  hash = (hash ^ (hash >>> 15)) >>> 0;
  const take = (count: number) => {
    const index = hash % count;
    hash = Math.floor(hash / count);
    return index;
  };
  return {
    ground: take(GROUNDS) + 1,
    eyes: EYES[take(EYES.length)]!,
    mouth: MOUTHS[take(MOUTHS.length)]!,
    blinkGroup: take(BLINK_GROUPS),
  };
}
