/** Whose way to install a page fits this browser. */
export type InstallHelp = 'ios' | 'safari-mac' | 'browser';

/**
 * Chrome's user agent also contains Safari/537.36, so that word alone proves nothing.
 */
const OTHER_THAN_SAFARI = /Chrome|Chromium|CriOS|Edg|OPR|Firefox|FxiOS/;

/**
 * The check for iOS comes first, since a tablet with a Mac's user agent would also pass as Safari
 * on a Mac.
 */
export function installHelpKind({
  userAgent,
  platform,
  maxTouchPoints,
}: Pick<Navigator, 'userAgent' | 'platform' | 'maxTouchPoints'>): InstallHelp {
  // A tablet calls itself a Mac.
  if (/iPhone|iPad|iPod/.test(userAgent) || (platform === 'MacIntel' && maxTouchPoints > 1)) return 'ios';
  const isSafari = /Version\/[\d.]+.*Safari\//.test(userAgent) && !OTHER_THAN_SAFARI.test(userAgent);
  return platform.includes('Mac') && isSafari ? 'safari-mac' : 'browser';
}

export function isStandaloneDisplay(): boolean {
  // Where navigator has no such property this is false, and the media query decides.
  const fromHomeScreen = (navigator as { standalone?: boolean }).standalone === true;
  return fromHomeScreen || matchMedia('(display-mode: standalone)').matches;
}
