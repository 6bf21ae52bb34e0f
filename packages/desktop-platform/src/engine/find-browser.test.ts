/*
 * Checks which program `findBrowser` picks and when it throws. `machineWith` makes a check that
 * accepts just the listed paths, and it is passed as `isProgram`, so the results don't depend on
 * the browsers installed here.
 */
import { expect, test } from 'vitest';
import { findBrowser } from './find-browser';

const machineWith =
  (...programs: string[]) =>
  (path: string) =>
    programs.includes(path);

const PATH = '/opt/bin:/usr/bin';

test.each([
  [
    'the setting before all others',
    { setting: '/my/chrome' },
    ['/my/chrome', '/usr/bin/chromium'],
    '/my/chrome',
  ],
  [
    'PATH before the usual places',
    {},
    ['/opt/google/chrome/chrome', '/opt/bin/microsoft-edge'],
    '/opt/bin/microsoft-edge',
  ],
  [
    'Chromium before others on PATH',
    {},
    ['/opt/bin/google-chrome', '/usr/bin/chromium'],
    '/usr/bin/chromium',
  ],
  [
    'the program behind a wrapper',
    {},
    ['/usr/bin/chromium', '/usr/lib/chromium/chromium'],
    '/usr/lib/chromium/chromium',
  ],
  ['the usual places', {}, ['/opt/google/chrome/chrome'], '/opt/google/chrome/chrome'],
])('takes %s', (_name, search, programs, found) => {
  // `search` is spread last, so a row can add a setting to the shared PATH and the Linux places.
  expect(findBrowser({ path: PATH, platform: 'linux', isProgram: machineWith(...programs), ...search })).toBe(
    found,
  );
});

test('a wrong setting is told, not replaced', () => {
  const isProgram = machineWith('/usr/bin/chromium');
  // No platform is given because the setting is judged before any place is looked up; the Chromium
  // that exists must not be taken instead.
  expect(() => findBrowser({ setting: '/gone', path: PATH, isProgram })).toThrow('/gone');
});

test('says what to install when there is none', () => {
  expect(() => findBrowser({ path: PATH, platform: 'linux', isProgram: () => false })).toThrow(
    'установите Chromium',
  );
});
