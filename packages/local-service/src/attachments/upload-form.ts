/*
 * Turns a multipart form into stored objects and checked values for a new attachment.
 * receiveUpload streams the files into the object store first and checks the text fields
 * afterwards, so any failure has to undo the files already written. The cleaning and measuring
 * helpers are also usable without a form, for uploads that describe themselves in a plain body.
 */
import { attachmentSizeLimit } from '@nadri/shared/attachments/upload-limits';
import type { FastifyRequest } from 'fastify';
import { Fields } from '../core/fields';
import { badRequest } from '../core/http-error';
import type { ObjectStore, StoredObject } from '../core/object-store';
import type { Measures } from './attachment-store';

const FILE_FIELDS: ReadonlySet<string> = new Set(['file', 'poster']);
const LONGEST_NAME = 255;
const LONGEST_WAVEFORM = 2048;
const POSTER_LIMIT = 5 * 1024 * 1024;
/**
 * One slash between two non-empty names; parameters are cut off before this test.
 */
const MEDIA_TYPE = /^[\w.+-]+\/[\w.+-]+$/;

export interface UploadForm {
  originalName: string;
  mimeType: string;
  file: StoredObject;
  poster: StoredObject | null;
  displayMode: 'media' | 'file';
  isVoice: boolean;
  measures: Measures;
}

/** Only the last part of a path, without characters that would confuse a file system or a reader. */
export function cleanFileName(name: string): string {
  // Both kinds of slash count on any platform: "a\b/c.txt" becomes "c.txt". Control characters and
  // marks that change the text direction are dropped before the check, so a name made only of them
  // is refused as empty.
  const clean = (name.split(/[\\/]/).at(-1) ?? '')
    .replace(/[\u0000-\u001f\u007f\u202a-\u202e\u2066-\u2069]/g, '')
    .trim();
  if (!clean || clean === '.' || clean === '..') throw badRequest('Invalid file name');
  return clean.slice(0, LONGEST_NAME);
}

export function cleanMediaType(type: string | undefined): string {
  // "Image/PNG; q=1" becomes "image/png". A missing or malformed type falls back to the general
  // binary type and isn't an error.
  const plain = type?.split(';', 1)[0]?.trim().toLowerCase() ?? '';
  return MEDIA_TYPE.test(plain) ? plain : 'application/octet-stream';
}

/**
 * Reads a file and its description, storing the bytes as they arrive. If the form is refused, the stored files are
 * removed.
 */
export async function receiveUpload(request: FastifyRequest, objects: ObjectStore): Promise<UploadForm> {
  const texts: Record<string, string> = {};
  const files = new Map<string, StoredObject & { mimeType: string; filename: string }>();
  try {
    // The parser's own size limit is lifted because the right one depends on the field and media
    // type, and is passed to objects.write for each file.
    for await (const part of request.parts({ limits: { fileSize: Number.POSITIVE_INFINITY, files: 2 } })) {
      if (part.type === 'field') {
        texts[part.fieldname] = String(part.value);
      } else if (!FILE_FIELDS.has(part.fieldname) || files.has(part.fieldname)) {
        // A stored extra file would never be removed.
        part.file.resume();
      } else {
        const mimeType = cleanMediaType(part.mimetype);
        const limit = part.fieldname === 'poster' ? POSTER_LIMIT : attachmentSizeLimit(mimeType);
        const stored = await objects.write(part.file, limit);
        files.set(part.fieldname, { ...stored, mimeType, filename: part.filename });
      }
    }
    const file = files.get('file');
    if (!file) throw badRequest('File is required');
    const fields = new Fields(texts);
    return {
      originalName: cleanFileName(texts['originalName'] ?? file.filename),
      mimeType: file.mimeType,
      file,
      poster: files.get('poster') ?? null,
      displayMode: fields.optionalChoice('displayMode', ['media', 'file']) ?? 'file',
      isVoice: texts['kind'] === 'voice',
      measures: { ...readMeasures(texts), ...readWaveform(texts['waveform']) },
    };
  } catch (error) {
    // Only files whose write finished are in the map. The original error is thrown again once they
    // are gone.
    for (const { name } of files.values()) await objects.remove(name);
    throw error;
  }
}

/** Size and duration as measured by the sender; invalid values are left out. */
export function readMeasures(source: Record<string, unknown>): Measures {
  const measures: Measures = {};
  for (const name of ['width', 'height', 'duration'] as const) {
    // Form texts and JSON numbers both pass through Number: "32" gives 32, while a missing field
    // gives NaN and is left out, as are 0 and negative values.
    const value = Number(source[name]);
    if (Number.isFinite(value) && value > 0) measures[name] = value;
  }
  return measures;
}

function readWaveform(text: string | undefined): Measures {
  if (!text) return {};
  let values: unknown;
  try {
    values = JSON.parse(text);
  } catch {
    // Null isn't an array, so broken JSON ends in the same refusal as a wrong value.
    values = null;
  }
  // Up to 2048 levels between 0 and 1; an empty list passes.
  const isWaveform =
    Array.isArray(values) &&
    values.length <= LONGEST_WAVEFORM &&
    values.every((value) => typeof value === 'number' && value >= 0 && value <= 1);
  if (!isWaveform) throw badRequest('waveform has a wrong form');
  return { waveform: values as number[] };
}
