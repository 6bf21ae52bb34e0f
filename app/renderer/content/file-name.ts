import { withoutDirectionMarks } from './direction-marks';

/** Letters that appear when the bytes of a UTF-8 name are read as single characters. */
const MISREAD = /[ÂÃÐÑâð]/;

/** Repairs a name whose bytes were read in the wrong encoding; others stay unchanged. */
export function repairFileName(name: string): string {
  if (!MISREAD.test(name)) return name;
  const codes = [...name].map((character) => character.codePointAt(0)!);
  if (codes.some((code) => code > 0xff)) return name;
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(new Uint8Array(codes));
  } catch {
    return name;
  }
}

/** A sender's file name as it is shown, and proposed for saving. */
export const shownFileName = (name: string): string => withoutDirectionMarks(repairFileName(name));
