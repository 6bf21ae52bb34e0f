/*
 * Checks the composer's editing commands with strings that show the selection in the text. `parse`
 * turns such a string into plain text and offsets, the tested function returns an edit, and `show`
 * applies the edit and draws the marks again. An expectation thus covers the changed text as well
 * as the selection left in it.
 */
import { expect, test } from 'vitest';
import {
  applyMarkdownFormat,
  type ComposerTextEdit,
  continueMarkdownList,
  isInsideOpenFence,
  type MarkdownFormat,
} from './composer-editing';

/** "a [b] c" with "‹" and "›" around the selection, or "|" for the caret. */
function parse(marked: string) {
  const text = marked.replace(/[‹›|]/g, '');
  const start = marked.search(/[‹|]/);
  // The closing mark's index still counts the opening mark: in "a ‹b› c" it is 4, while the
  // selection in the plain text ends at 3.
  const end = marked.includes('›') ? marked.indexOf('›') - 1 : start;
  return { text, start, end };
}
function show(text: string, edit: ComposerTextEdit | undefined): string | undefined {
  if (!edit) return undefined;
  // `from` and `to` are positions in the old text, `start` and `end` in the changed one.
  const changed = text.slice(0, edit.from) + edit.text + text.slice(edit.to);
  const selected = changed.slice(edit.start, edit.end);
  return changed.slice(0, edit.start) + (selected ? `‹${selected}›` : '|') + changed.slice(edit.end);
}

// The fourth value is a link's address; a link row without it expects the link to be removed.
test.each<[MarkdownFormat, string, string, string?]>([
  ['bold', 'a ‹b› c', 'a **‹b›** c'],
  ['bold', 'a **‹b›** c', 'a ‹b› c'],
  ['bold', '‹**b**›', '‹b›'],
  ['bold', 'a|', 'a**|**'],
  ['italic', '**‹b›**', '***‹b›***'],
  ['italic', '***‹b›***', '**‹b›**'],
  ['italic', '‹**b**›', '*‹**b**›*'],
  ['strike', '~~‹b›~~', '‹b›'],
  ['inlineCode', '‹a`b›', '``‹a`b›``'],
  ['inlineCode', '‹`b›', '`` ‹`b› ``'],
  ['inlineCode', '`` ‹`b› ``', '‹`b›'],
  ['inlineCode', '‹``a`b``›', '‹a`b›'],
  ['inlineCode', 'x‹ a ›', 'x` ‹ a › `'],
  ['code', 'a‹b›c', 'a\n‹```\nb\n```›\nc'],
  ['code', 'a\n‹```\nb\n```›\nc', 'a\n‹b›\nc'],
  ['code', '‹```›', '‹````\n```\n````›'],
  ['ordered', 'x\n‹a\n\n- c\n›d', 'x\n‹1. a\n\n3. c›\nd'],
  ['bullet', '  1) ‹a›', '‹  - a›'],
  ['bullet', '- a|', '‹a›'],
  ['quote', '>a\n‹> b›', '>a\n‹b›'],
  ['heading2', '‹### a\nb›', '‹## a\n## b›'],
  ['heading2', '‹## a\n## b›', '‹a\nb›'],
  ['link', 'a ‹b› (c)', 'a [‹b›](x) (c)', 'x'],
  ['link', '[‹b›](y) (c)', '[‹b›](x) (c)', 'x'],
  ['link', '[‹b›](y) (c)', '‹b› (c)'],
  ['link', '[‹b›](y\n)', '[‹b›](y\n)'],
])('%s turns %j into %j', (format, before, after, address) => {
  const { text, start, end } = parse(before);
  expect(show(text, applyMarkdownFormat(text, start, end, format, address))).toBe(after);
});

// Undefined means that the key keeps its usual effect. A row with equal texts expects an edit too,
// but one that changes nothing.
test.each<[string, string, string | undefined]>([
  ['Enter', '3) a|b', '3) a\n4) |b'],
  ['Enter', '\t* a|', '\t* a\n\t* |'],
  ['Enter', 'x\n- |\ny', 'x\n|\ny'],
  ['Enter', '- a\n    - |', '- a\n- |'],
  ['Enter', '-| a', undefined],
  ['Enter', 'a|', undefined],
  ['Enter', '```\n- a|', undefined],
  ['Enter', '```npm i```\n- a|', '```npm i```\n- a\n- |'],
  ['Tab', '- a|', '- a|'],
  ['Tab', '- a\n\n- ‹b›', '- a\n\n    - ‹b›'],
  ['Tab', '- a\n    - b|', '- a\n    - b|'],
  ['Shift-Tab', '- a\n  - b|', '- a\n- b|'],
  ['Shift-Tab', '\t\t- b|', '\t- b|'],
])('%s in a list turns %j into %j', (key, before, after) => {
  const { text, start, end } = parse(before);
  const name = key === 'Enter' ? 'Enter' : 'Tab';
  expect(show(text, continueMarkdownList(text, start, end, name, key === 'Shift-Tab'))).toBe(after);
});

// A fence stays open past a line of the other character or a shorter run; spaces after the closing
// run don't matter.
test.each([
  ['```|', true],
  ['~~~\n```\n|', true],
  ['````\n```\n|', true],
  ['```\na\n``` \n|', false],
  ['```npm i```\n|', false],
  ['    ```\n|', false],
])('an open fence before the caret in %j: %s', (marked, open) => {
  const { text, start } = parse(marked);
  expect(isInsideOpenFence(text, start)).toBe(open);
});
