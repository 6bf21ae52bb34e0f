import { APP_VERSION } from '@nadri/shared/configuration';
import { telemetryPlatform } from './page-environment';

/** Describes the running client to the service and in diagnostics. */
export interface ClientObservation {
  runtime: string;
  platform: string;
  appVersion: string;
  buildId: string;
}

/** The bundler names each built file after its content. */
const buildId = /-([\w-]{8})\.js$/.exec(import.meta.url)?.[1] ?? 'development';

/** Must not fail: the meeting journal and the socket's handshake call it unguarded. */
export function clientObservation(): ClientObservation {
  return {
    runtime: 'desktopApi' in globalThis ? 'electron' : 'web',
    platform: telemetryPlatform,
    appVersion: APP_VERSION,
    buildId,
  };
}
