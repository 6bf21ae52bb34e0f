/** No system takes these in the name of a file. */
export function sanitizeDownloadName(name: string): string {
  return name.replace(/[\\/:*?"<>|\x00-\x1f]/g, '_').trim() || 'download';
}

const ADDRESS_LIFETIME_MS = 60_000;

/** Has the browser save the file. */
export function saveBlob(blob: Blob, name: string): void {
  const url = URL.createObjectURL(blob);
  try {
    Object.assign(document.createElement('a'), {
      href: url,
      download: sanitizeDownloadName(name),
      rel: 'noopener',
    }).click();
  } finally {
    setTimeout(() => URL.revokeObjectURL(url), ADDRESS_LIFETIME_MS);
  }
}
