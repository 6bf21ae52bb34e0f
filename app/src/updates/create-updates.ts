import { APP_VERSION } from '@nadri/shared/configuration';
import type { HostContext } from '../host-services';
import { InstalledVersions } from './installed-versions';
import { UpdateClient } from './update-client';
import { Updates } from './update-service';

/** A release build replaces the name by its own feed. Without it, updates come with the system's packages. */
declare const __NADRI_UPDATE_FEED__: { url: string; publicKeys: string[] } | undefined;

const feed = typeof __NADRI_UPDATE_FEED__ === 'object' ? __NADRI_UPDATE_FEED__ : null;

/** `applicationFolder` holds the package description of the running application. */
export function createUpdates(context: HostContext, applicationFolder: string): Updates {
  const installation =
    feed && context.platform.app.isPackaged ? InstalledVersions.find(applicationFolder) : null;
  const client =
    feed &&
    installation &&
    new UpdateClient({
      feed: { ...feed, product: 'nadri-desktop', channel: 'latest' },
      runningVersion: APP_VERSION,
      installation,
    });
  return new Updates(context, { client });
}
