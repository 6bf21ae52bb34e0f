/*
 * Does three jobs for a page through the host: saves the recovery text to a chosen file, fetches
 * link previews and opens addresses outside the application. The dialog and the opening go through
 * the platform in the context.
 */
import { join } from 'node:path';
import { PRIVACY_CONTACT_EMAIL } from '@nadri/shared/configuration';
import { downloadsFolder } from '../attachments/save-dialog';
import { saveFile } from '../attachments/save-file';
import type { PreviewResource, RecoveryFileSaveResult } from '../bridge/types';
import type { HostContext, UtilityService } from '../host-services';

/** Small things that a page cannot do itself. */
export class HostUtilities implements UtilityService {
  constructor(private readonly context: Pick<HostContext, 'platform' | 'apiOrigin' | 'mainWindow'>) {}

  async saveRecoveryFile(code: string): Promise<RecoveryFileSaveResult> {
    const parent = this.context.mainWindow();
    const path = await this.context.platform.dialogs.save({
      title: 'Сохранить набор восстановления',
      defaultPath: join(downloadsFolder(), 'Nadri-recovery.txt'),
      fileType: { name: 'Text', extension: 'txt' },
      ...(parent ? { parent } : {}),
    });
    // No path means that no file was chosen; nothing is written then.
    if (!path) return { saved: false };
    await saveFile(path, Buffer.from(`Nadri recovery v1\n${code}\n`), { ownerOnly: true });
    return { saved: true };
  }

  async previewResource(url: string, image: boolean): Promise<PreviewResource | null> {
    // The preview module is loaded on the first request for a preview, not at startup.
    const { desktopPreviewFetch } = await import('../e2ee/desktop-link-preview');
    return desktopPreviewFetch(url, image, this.context.apiOrigin);
  }

  async openExternal(address: string): Promise<void> {
    // The parsed `href` is both what is checked and what is opened, so the two cannot differ. The
    // mail address must match in full: adding "?subject=x" gets it refused. Text that is no
    // absolute address already throws in `new URL`.
    const { protocol, href } = new URL(address);
    const isWebPage = protocol === 'http:' || protocol === 'https:';
    if (!isWebPage && href !== `mailto:${PRIVACY_CONTACT_EMAIL}`)
      throw new Error('Недопустимый адрес ссылки');
    await this.context.platform.openExternal(href);
  }
}
