/*
 * Pins down how stored layouts are repaired, how the window limits a sidebar, and how dragging and
 * arrow keys collapse and reopen the messenger's.
 */
import { expect, it } from 'vitest';
import {
  effectiveSidebarWidth,
  maxSidebarWidth,
  readSidebarLayout,
  resizeSidebar,
  widthAfterKey,
} from './sidebar-layout';

const stored = (text: string | null) => readSidebarLayout({ getItem: () => text });
const usual = { messengerWidth: 320, messengerCollapsed: false, communityWidth: 320 };

// Each field is repaired by itself: 1000 is cut to 640, 10 is raised to 320, "yes" isn't true, and
// the string "400" isn't a number, so the default 320 applies.
it.each([
  [null, usual],
  ['not JSON', usual],
  ['7', usual],
  ['null', usual],
  [
    '{"messengerWidth":1000,"messengerCollapsed":"yes","communityWidth":10}',
    { ...usual, messengerWidth: 640 },
  ],
  ['{"messengerWidth":"400","messengerCollapsed":true}', { ...usual, messengerCollapsed: true }],
])('reads %s', (text, layout) => {
  expect(stored(text)).toEqual(layout);
});

// Below 1200 px the chat takes 300, so 800 leaves 500; from there on it takes 640, so 1210 leaves
// 570. At 400 the remaining 100 gives way to the minimum of 240.
it.each([
  [1000, 640],
  [800, 500],
  [1210, 570],
  [400, 240],
])('a window of %i px leaves the messenger sidebar %i px', (windowWidth, width) => {
  expect(maxSidebarWidth('messenger', windowWidth)).toBe(width);
  expect(effectiveSidebarWidth({ ...usual, messengerWidth: 640 }, 'messenger', windowWidth)).toBe(width);
});

it('collapses, keeps its width meanwhile and opens again', () => {
  const wide = { ...usual, messengerWidth: 400 };
  const collapsed = resizeSidebar(wide, 'messenger', 150, 1280);
  expect(collapsed).toEqual({ ...wide, messengerCollapsed: true });
  expect(effectiveSidebarWidth(collapsed, 'messenger', 1280)).toBe(72);
  // 200 is enough to open the strip, but is raised to the minimum of 240.
  expect(resizeSidebar(collapsed, 'messenger', 200, 1280)).toEqual({ ...usual, messengerWidth: 240 });
  expect(resizeSidebar(wide, 'community', 150, 1280)).toEqual(wide);
});

// 250 less 16 is 234, which is raised to 240. Only a further step at 240 collapses.
it.each([
  ['ArrowLeft', 250, false, 240],
  ['ArrowLeft', 240, false, 72],
  ['ArrowRight', 400, true, 240],
  ['ArrowRight', 400, false, 416],
] as const)('%s at %i px, collapsed: %s', (key, messengerWidth, messengerCollapsed, width) => {
  const layout = { ...usual, messengerWidth, messengerCollapsed };
  const next = resizeSidebar(layout, 'messenger', widthAfterKey(key, layout, 'messenger', 1280), 1280);
  expect(effectiveSidebarWidth(next, 'messenger', 1280)).toBe(width);
});
