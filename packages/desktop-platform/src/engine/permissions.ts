import { PAGE_ORIGIN } from '../bridge/page-server';
import type { DevTools } from './devtools';

const PERMISSIONS: [name: string, setting: 'granted' | 'denied'][] = [
  ['microphone', 'granted'],
  ['camera', 'granted'],
  ['clipboard-read', 'granted'],
  ['clipboard-write', 'granted'],
  // The host shows notifications; a page must never open the browser's question for the rest.
  ['notifications', 'denied'],
  ['geolocation', 'denied'],
  ['midi', 'denied'],
];

/** Sets each permission by itself: the engine's call for a whole list would deny everything left out. */
export async function allowPages(devTools: DevTools): Promise<void> {
  await Promise.all(
    PERMISSIONS.map(([name, setting]) =>
      devTools.send('Browser.setPermission', { permission: { name }, setting, origin: PAGE_ORIGIN }),
    ),
  );
}
