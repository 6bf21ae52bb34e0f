import type { ClipboardEvent } from 'react';

const KEPT_ATTRIBUTES = ['href', 'start'];

/** Copies the selected messages without the page's colours, which would follow them into documents. */
export function copySelection(event: ClipboardEvent): void {
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed) return;
  const copied = document.createElement('div');
  copied.append(selection.getRangeAt(0).cloneContents());
  // The entries of the message list would become bullets.
  for (const row of copied.querySelectorAll('[data-slot="message-scroller-item"]')) {
    row.closest('li')?.replaceWith(row);
  }
  for (const picture of copied.querySelectorAll('svg, img, video, audio')) picture.remove();
  // A quote, and the text in it, stand under a name.
  for (const below of copied.querySelectorAll('bdi + :is(button, span)'))
    below.before(document.createElement('br'));
  for (const button of copied.querySelectorAll('button')) button.replaceWith(...button.childNodes);
  for (const element of copied.querySelectorAll('*')) {
    for (const name of element.getAttributeNames()) {
      if (!KEPT_ATTRIBUTES.includes(name)) element.removeAttribute(name);
    }
  }
  // The lines of a part of a code block come without its element.
  event.clipboardData.setData('text/html', `<span style="white-space: pre-wrap">${copied.innerHTML}</span>`);
  event.clipboardData.setData('text/plain', selection.toString());
  event.preventDefault();
}
