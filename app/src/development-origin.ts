/** Sets the service's address of a development run. Must be loaded before the shared configuration. */
import { isPackaged } from './installation';

const setting = process.env['NADRI_API_ORIGIN'];
if (!isPackaged && setting) {
  (globalThis as Record<string, unknown>)['__NADRI_API_ORIGIN__'] = new URL(setting).origin;
}
