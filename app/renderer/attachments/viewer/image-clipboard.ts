/*
 * Copies a picture to the system clipboard as PNG, converting other formats through a canvas.
 * Callers can tell a clipboard that can't take images, reported by its own error class, from a
 * copy that failed.
 */
import { drawOnCanvas } from '../../content/media-files';

export class ImageClipboardUnavailableError extends Error {
  override name = 'ImageClipboardUnavailableError';

  constructor(message = 'Image clipboard write is unavailable') {
    super(message);
  }
}

function canCopyImagesToClipboard(): boolean {
  if (!window.isSecureContext || typeof ClipboardItem === 'undefined' || !navigator.clipboard?.write)
    return false;
  // Where the supports method is missing, PNG is assumed to work.
  return ClipboardItem.supports?.('image/png') ?? true;
}

export async function copyImageToClipboard(url: string): Promise<void> {
  if (!canCopyImagesToClipboard()) throw new ImageClipboardUnavailableError();
  // Written at once, since it is only allowed directly after a click; the picture may be loaded later.
  const png = fetchImageAsPng(url);
  // The write still sees a failed load through the same promise. This handler only prevents an
  // unhandled rejection if the write gives up before using it.
  png.catch(() => {});
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': png })]);
}

async function fetchImageAsPng(url: string): Promise<Blob> {
  const response = await fetch(url, { credentials: 'include' });
  if (!response.ok) throw new Error(`image_fetch_failed_${response.status}`);
  return convertToPng(await response.blob());
}

export async function convertToPng(blob: Blob): Promise<Blob> {
  if (blob.type.toLowerCase() === 'image/png') return blob;
  const bitmap = await createImageBitmap(blob);
  try {
    const canvas = drawOnCanvas(bitmap, bitmap);
    // The canvas reports a failed encoding with null instead of an error.
    const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'));
    if (!png) throw new Error('png_conversion_failed');
    return png;
  } finally {
    // Frees the decoded pixels even when the conversion fails.
    bitmap.close();
  }
}
