import { createEvent, fireEvent, render } from '@testing-library/react';
import { expect, test } from 'vitest';
import { copySelection } from './copy-selection';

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
  document.getSelection()!.selectAllChildren(container.querySelector('ol')!);
  const copied = new Map<string, string>();
  const clipboardData = { setData: (type: string, data: string) => copied.set(type, data) };
  const event = createEvent.copy(container.querySelector('p')!, { clipboardData });
  fireEvent(container.querySelector('p')!, event);
  const message = (text: string) =>
    `<div><p><strong>${text}</strong></p><ul><li><a href="https://example.org/">сайт</a></li></ul></div>`;
  expect(copied.get('text/html')).toBe(message('один') + message('два'));
  expect(copied.get('text/plain')).toContain('один');
  expect(event.defaultPrevented).toBe(true);
});
