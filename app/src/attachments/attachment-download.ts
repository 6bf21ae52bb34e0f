import { saveFile } from './save-file';

/** The address of an attachment on the service; null for any other address. */
export function attachmentUrl(url: string, apiOrigin: string): URL | null {
  const { origin } = new URL(apiOrigin);
  const resolved = URL.canParse(url, origin) ? new URL(url, origin) : null;
  return resolved?.origin === origin && resolved.pathname.startsWith('/attachments/') ? resolved : null;
}

/** The token is asked for here, since the user may have taken minutes to choose the path. */
export async function downloadAttachment(
  url: URL | string,
  path: string,
  accessToken: () => string | null,
): Promise<void> {
  const token = accessToken();
  if (!token) throw new Error('Нет активной сессии');
  const response = await fetch(url, { headers: { Authorization: `Bearer ${token}` } });
  if (!response.ok) {
    await response.body?.cancel();
    throw new Error(`Не удалось скачать файл: ${response.status}`);
  }
  await saveFile(path, response.body ?? new Uint8Array());
}
