/*
 * Checks which way to install the application is chosen from a browser's user agent, platform and
 * number of touch points.
 */
import { expect, test } from 'vitest';
import { installHelpKind } from './install-help';

const safari = (system: string) =>
  `Mozilla/5.0 (${system}) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/17.4 Safari/605.1.15`;

// The tablet and Safari on a Mac have the same user agent and platform here; only the touch
// points, 5 against 0, tell them apart.
test.each([
  ['an iPhone', safari('iPhone; CPU iPhone OS 17_4 like Mac OS X'), 'iPhone', 5, 'ios'],
  ['a tablet that calls itself a Mac', safari('Macintosh; Intel Mac OS X 10_15_7'), 'MacIntel', 5, 'ios'],
  ['Safari on a Mac', safari('Macintosh; Intel Mac OS X 10_15_7'), 'MacIntel', 0, 'safari-mac'],
  [
    'another browser on a Mac',
    'Mozilla/5.0 (Macintosh) AppleWebKit/537.36 Chrome/126.0 Safari/537.36',
    'MacIntel',
    0,
    'browser',
  ],
  [
    'Android',
    'Mozilla/5.0 (Linux; Android 14) Chrome/126.0 Mobile Safari/537.36',
    'Linux armv81',
    5,
    'browser',
  ],
])('tells %s how to install the application', (_, userAgent, platform, maxTouchPoints, help) => {
  expect(installHelpKind({ userAgent, platform, maxTouchPoints })).toBe(help);
});
