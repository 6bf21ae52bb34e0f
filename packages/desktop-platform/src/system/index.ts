import { createDesktopServices } from './desktop-services';
import { createHeadlessServices } from './headless-services';
import type { SystemOptions, SystemServices } from './system-services';

export type * from './system-services';

export function createSystemServices(options: SystemOptions): SystemServices {
  return options.headless ? createHeadlessServices(options) : createDesktopServices(options);
}
