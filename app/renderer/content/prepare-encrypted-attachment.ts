/*
 * Prepares a file of a protected chat for upload: settles its type, measures it, finds a thumbnail
 * and encrypts both. readTags and measureMedia collect facts that go to encryptAttachment together
 * with the file. If the tags, the playback or the poster fail, the file is still sent, with fewer
 * properties. The envelope of the thumbnail is put inside that of the file, whereas their contents
 * remain two objects.
 */
import { type EncryptedAttachment, encryptAttachment } from '@nadri/shared/e2ee/attachment-encryption';
import type { AttachmentEnvelope, AttachmentMetadata } from '@nadri/shared/e2ee/attachment-envelope';
import {
  compressImageToWebp,
  drawOnCanvas,
  encodeCanvas,
  fixAudioFileType,
  fixVideoFileType,
  imageDimensions,
  isImageMimeType,
} from './media-files';

/** A file that the user sends in a protected chat. */
export interface AttachmentItem {
  file: File;
  displayMode: AttachmentMetadata['displayMode'];
  /**
   * Takes precedence over the type derived from the file. A voice message must set it, since
   * typeOfFile never returns 'voice'.
   */
  kind?: AttachmentMetadata['type'];
  /** Seconds. */
  duration?: number;
  waveform?: number[];
}

export interface PreparedAttachment {
  /**
   * The same envelope as that of the first object, including the thumbnail's if there is one.
   */
  envelope: AttachmentEnvelope;
  /** What is uploaded: the file and then its thumbnail. */
  objects: EncryptedAttachment[];
}

type MediaFacts = Pick<AttachmentMetadata, 'width' | 'height' | 'duration' | 'title' | 'artist' | 'album'>;

interface Measured {
  facts: MediaFacts;
  thumbnail?: Blob;
}

const MAX_TAG_LENGTH = 1024;
const MAX_COVER_BYTES = 4 * 1024 * 1024;
const MEDIA_TIMEOUT_MS = 15_000;
const POSTER_WIDTH = 480;
const POSTER_QUALITY = 0.8;

/** Measures and encrypts a file. Unknown properties are left out. */
export async function prepareEncryptedAttachment(
  chatId: string,
  item: AttachmentItem,
): Promise<PreparedAttachment> {
  const { waveform, duration } = item;
  // Comes before every decision, because the picture check, typeOfFile and mimeType all go by the
  // type of the file.
  const original = fixVideoFileType(fixAudioFileType(item.file));
  // Three outcomes matter below: a compressed picture, null if compression failed, and undefined
  // if none was tried. Only null changes the display mode, and the original file is then sent.
  const picture =
    item.displayMode === 'media' && isImageMimeType(original.type)
      ? await compressImageToWebp(original).catch(() => null)
      : undefined;
  const file = picture ?? original;
  // Nobody could see a damaged picture, but it can be downloaded.
  const displayMode = picture === null ? 'file' : item.displayMode;
  const type = item.kind ?? typeOfFile(file);

  const facts: MediaFacts = picture ? { ...(await imageDimensions(file)) } : {};
  let thumbnail: Blob | undefined;
  // readTags writes into facts as it goes, so a title that was found survives a cover that cannot
  // be compressed.
  if (type === 'audio') thumbnail = await readTags(file, facts).catch(() => undefined);
  if (displayMode === 'media' && (type === 'video' || type === 'audio' || type === 'voice')) {
    const measured = await measureMedia(file, type === 'video').catch(() => undefined);
    // A failed measurement assigns nothing and leaves the facts from the tags; a measured duration
    // replaces theirs.
    Object.assign(facts, measured?.facts);
    // Audio gets no poster from measureMedia, so its cover from the tags is kept.
    thumbnail = measured?.thumbnail ?? thumbnail;
  }

  // The name is the one the user's file had, while mimeType describes the bytes actually sent,
  // which may be a converted picture. A duration given by the caller overrides the measured one,
  // as it is spread later.
  const encrypted = await encryptAttachment(file, {
    chatId,
    originalName: item.file.name,
    mimeType: file.type || 'application/octet-stream',
    type,
    displayMode,
    ...facts,
    ...(duration !== undefined && { duration }),
    ...(waveform && { waveform }),
  });
  if (!thumbnail) return { envelope: encrypted.envelope, objects: [encrypted] };
  const encryptedThumbnail = await encryptAttachment(thumbnail, {
    chatId,
    originalName: 'preview',
    mimeType: thumbnail.type || 'image/jpeg',
    type: 'image',
    displayMode: 'media',
  });
  const envelope = { ...encrypted.envelope, thumbnail: encryptedThumbnail.envelope };
  return { envelope, objects: [{ ...encrypted, envelope }, encryptedThumbnail] };
}

function typeOfFile({ type }: Blob): AttachmentMetadata['type'] {
  const family = type.split('/', 1)[0];
  return family === 'image' || family === 'video' || family === 'audio' ? family : 'file';
}

/** Adds the tags to the properties and returns the cover. */
async function readTags(file: File, facts: MediaFacts): Promise<Blob | undefined> {
  const { parseBlob } = await import('music-metadata');
  const { common, format } = await parseBlob(file, { duration: true });
  for (const name of ['title', 'artist', 'album'] as const) {
    if (common[name]) facts[name] = common[name].slice(0, MAX_TAG_LENGTH);
  }
  if (Number.isFinite(format.duration)) facts.duration = format.duration;
  // An oversized or unsuitable picture is passed over, and a later one may still serve as the
  // cover.
  const picture = common.picture?.find(
    (one) => isImageMimeType(one.format) && one.data.length <= MAX_COVER_BYTES,
  );
  if (!picture) return undefined;
  const cover = new File([new Uint8Array(picture.data)], 'cover', { type: picture.format });
  return compressImageToWebp(cover);
}

async function measureMedia(file: Blob, isVideo: boolean): Promise<Measured> {
  const element = document.createElement(isVideo ? 'video' : 'audio');
  const url = URL.createObjectURL(file);
  try {
    element.muted = true;
    element.preload = 'auto';
    await loadMedia(element, url);
    // Media of unknown length report Infinity, which is left out.
    const facts: MediaFacts = Number.isFinite(element.duration) ? { duration: element.duration } : {};
    if (!(element instanceof HTMLVideoElement)) return { facts };
    const { videoWidth: width, videoHeight: height } = element;
    Object.assign(facts, { width, height });
    // Without a picture there is nothing to draw, and drawPoster would divide by a width of zero.
    if (!(width > 0 && height > 0)) return { facts };
    return { facts, thumbnail: await drawPoster(element).catch(() => undefined) };
  } finally {
    // Makes the element let go of the file before its address is revoked, on failure as well.
    element.removeAttribute('src');
    element.load();
    URL.revokeObjectURL(url);
  }
}

function loadMedia(element: HTMLMediaElement, url: string): Promise<void> {
  return new Promise((resolve, reject) => {
    // A file for which neither event arrives would otherwise hold up the sending for good.
    const timer = setTimeout(() => reject(new Error('Local media metadata unavailable')), MEDIA_TIMEOUT_MS);
    const settle = (finish: () => void) => () => {
      clearTimeout(timer);
      finish();
    };
    // This event, unlike loadedmetadata, means that a first frame is there for drawPoster.
    element.onloadeddata = settle(resolve);
    element.onerror = settle(() => reject(new Error('Local media codec unavailable')));
    element.src = url;
  });
}

async function drawPoster(video: HTMLVideoElement): Promise<Blob | undefined> {
  const { videoWidth, videoHeight } = video;
  // Only shrinks: 1920 by 1080 is scaled by 0.25 to 480 by 270, while a video 320 wide keeps its
  // size.
  const scale = Math.min(1, POSTER_WIDTH / videoWidth);
  const size = { width: Math.round(videoWidth * scale), height: Math.round(videoHeight * scale) };
  return (await encodeCanvas(drawOnCanvas(video, size), 'image/jpeg', POSTER_QUALITY)) ?? undefined;
}
