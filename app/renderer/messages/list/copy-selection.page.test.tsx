/*
 * Checks what `copySelection` puts on the clipboard, by firing a copy event over a selection and
 * collecting what the handler sets. The expected HTML is compared as an exact string, so a
 * leftover attribute or wrapper fails the test.
 */
import { createEvent, fireEvent, render } from '@testing-library/react';
import { expect, test } from 'vitest';
import { copySelection } from './copy-selection';

function copyFrom(element: Element): Map<string, string> {
  // Selects what is inside the element, not the element itself. The event then bubbles from it to
  // the `onCopy` handler, which may sit on an ancestor.
  document.getSelection()!.selectAllChildren(element);
  const copied = new Map<string, string>();
  const clipboardData = { setData: (type: string, data: string) => copied.set(type, data) };
  const event = createEvent.copy(element, { clipboardData });
  fireEvent(element, event);
  // Without this the browser would carry out its own copy and the handler's data would not be
  // used.
  expect(event.defaultPrevented).toBe(true);
  return copied;
}

/**
 * The wrapper keeps line breaks and indentation where the text is pasted, as the code sample below
 * needs.
 */
const asShown = (html: string) => `<span style="white-space: pre-wrap">${html}</span>`;

test('messages are copied with their markup, but neither as the list nor in the colours of the page', () => {
  const { container } = render(
    <ol onCopy={copySelection}>
      {['один', 'два'].map((text) => (
        <li key={text}>
          <div data-slot="message-scroller-item" className="row">
            <p style={{ color: 'white' }}>
              <strong className="bold">{text}</strong>
            </p>
            <ul>
              <li>
                <a href="https://example.org/">сайт</a>
              </li>
            </ul>
          </div>
        </li>
      ))}
    </ol>,
  );
  const copied = copyFrom(container.querySelector('ol')!);
  // The outer list, classes, `data-slot` and colour are gone, while the list inside the message
  // and the `href` remain.
  const message = (text: string) =>
    `<div><p><strong>${text}</strong></p><ul><li><a href="https://example.org/">сайт</a></li></ul></div>`;
  expect(copied.get('text/html')).toBe(asShown(message('один') + message('два')));
  expect(copied.get('text/plain')).toContain('один');
});

test('lines stay lines: those of code, and the names above a quote', () => {
  const { container } = render(
    <div onCopy={copySelection}>
      <pre>
        <code>{'if (a) {\n  b();\n}'}</code>
      </pre>
      <section>
        <bdi>Вера</bdi>
        <button type="button">
          <bdi>Анна</bdi>
          <span>Готовлю рассылку</span>
        </button>
      </section>
    </div>,
  );
  expect(copyFrom(container.querySelector('code')!).get('text/html')).toBe(asShown('if (a) {\n  b();\n}'));
  // The button disappears but its contents stay, and `<br>` separates pieces that would otherwise
  // run together on one line.
  expect(copyFrom(container.querySelector('section')!).get('text/html')).toBe(
    asShown('<bdi>Вера</bdi><br><bdi>Анна</bdi><br><span>Готовлю рассылку</span>'),
  );
});
