import { createDesktopServices } from './desktop-services';
import { createHeadlessServices } from './headless-services';
import type { SystemServices } from './system-services';

export type * from './system-services';

export interface SystemOptions {
  /** Everything in memory, played by `SystemServices.control`; only the instance lock is real. */
  headless: boolean;
  appName: string;
  userDataPath: () => string;
  /**
   * Keeps the encryption key in this file in place of the system's keyring, for development and demonstrations
   * on machines without one. Anybody who can read the file can read what the application protects.
   */
  devSecretKeyFile?: string;
}

export function createSystemServices(options: SystemOptions): SystemServices {
  return options.headless ? createHeadlessServices(options) : createDesktopServices(options);
}
