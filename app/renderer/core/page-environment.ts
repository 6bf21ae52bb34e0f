/** The page runtime's platform name, such as "Win32". */
export const telemetryPlatform = globalThis.navigator?.platform || 'unknown';

const windowsVersion = /Windows NT [\d.]+/.exec(globalThis.navigator?.userAgent ?? '');
export const osVersionString = windowsVersion?.[0] ?? telemetryPlatform;

export const telemetryBuildType = 'production';

/** Whether this page belongs to the desktop application and not to a browser. */
export const isDesktopPage = (): boolean => 'desktopApi' in globalThis;

/** Whether a text field of the page has the focus. */
export const isTypingText = (): boolean =>
  !!document.activeElement?.matches('input, textarea, [contenteditable]');

/** A runtime that does not say it counts as online. */
export function isPageOnline(): boolean {
  return globalThis.navigator?.onLine ?? true;
}
