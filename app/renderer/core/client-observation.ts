import { APP_VERSION } from '@nadri/shared/configuration';
import { isDesktopPage, telemetryPlatform } from './page-environment';

/** Describes the running client to the service and in diagnostics. */
export interface ClientObservation {
  runtime: string;
  platform: string;
  appVersion: string;
  buildId: string;
}

/** Different for every build of the pages. */
declare const __NADRI_BUILD_ID__: string | undefined;

export const BUILD_ID = typeof __NADRI_BUILD_ID__ === 'string' ? __NADRI_BUILD_ID__ : 'development';

/** Must not fail: the meeting journal and the socket's handshake call it unguarded. */
export function clientObservation(): ClientObservation {
  return {
    runtime: isDesktopPage() ? 'electron' : 'web',
    platform: telemetryPlatform,
    appVersion: APP_VERSION,
    buildId: BUILD_ID,
  };
}
