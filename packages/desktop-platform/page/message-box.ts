/*
 * Shows a dialog described by `box` and reports back on that box's own channel. Nothing is built
 * until the DOM is ready; then the texts, buttons and optional checkbox are put together and the
 * finished height goes out as 'size'. A click or the Escape key later sends 'answer' with a button
 * index and the state of the checkbox.
 */
import type { PageBridge } from '../src/page-bridge';
import type { MessageBoxPage } from '../src/windows/message-box-page';

/** The content of a message box. Sent to its page as source text, so it uses nothing from outside itself. */
export function installMessageBox(bridge: PageBridge, box: MessageBoxPage): void {
  const element = <K extends keyof HTMLElementTagNameMap>(
    name: K,
    text = '',
    ...children: Node[]
  ): HTMLElementTagNameMap[K] => {
    const made = document.createElement(name);
    // Strings given to append become text nodes, so markup in a title, message or label shows up
    // literally.
    made.append(text, ...children);
    return made;
  };

  // Reads `checkbox` only when called, by which time the declaration below has run. A box without
  // a checkbox answers false.
  const answer = (button: number) => bridge.send(box.channel, 'answer', button, checkbox?.checked ?? false);
  let checkbox: HTMLInputElement | null = null;

  const build = () => {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(`
      :root { color-scheme: dark; font: 400 14px/1.45 "Inter Variable", Inter, system-ui, sans-serif; }
      body { margin: 0; background: #201f52; color: #f8f8ff; user-select: none; }
      main { box-sizing: border-box; border: 1px solid #ffffff2e; padding: 20px 24px 24px; display: grid; gap: 12px; }
      header { font-size: 13px; font-weight: 600; color: #b6b5dc; -webkit-app-region: drag; }
      h1 { margin: 0; font-size: 17px; font-weight: 600; overflow-wrap: anywhere; }
      p { margin: 0; color: #b6b5dc; white-space: pre-line; overflow-wrap: anywhere; }
      label { display: flex; gap: 10px; align-items: center; min-height: 36px; }
      input { width: 18px; height: 18px; margin: 0; accent-color: #7c6cff; }
      footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 8px; }
      button {
        min-height: 38px; padding: 0 16px; border: 0; border-radius: 12px; font: inherit; font-weight: 600;
        background: #383772; color: #f8f8ff;
      }
      button.default { background: #5b49e8; }
      :focus-visible { outline: 0; box-shadow: 0 0 0 3px #7c6cff99; }
    `);
    document.adoptedStyleSheets = [sheet];
    document.title = box.title;

    const header = element('header', box.title);
    const heading = element('h1', box.message);
    heading.id = 'message';
    const footer = element('footer');
    // A button's place in `box.buttons` is its answer: a click on the second of three sends 1.
    const buttons = box.buttons.map((label, index) => {
      const button = element('button', label);
      button.type = 'button';
      if (index === box.defaultId) button.className = 'default';
      button.addEventListener('click', () => answer(index));
      return button;
    });
    footer.append(...buttons);
    const main = element('main', '', header, heading);
    main.setAttribute('role', 'alertdialog');
    main.setAttribute('aria-labelledby', 'message');
    if (box.detail) main.append(element('p', box.detail));
    if (box.checkbox) {
      checkbox = element('input');
      checkbox.type = 'checkbox';
      checkbox.checked = box.checkbox.checked;
      main.append(element('label', '', checkbox, element('span', box.checkbox.label)));
    }
    main.append(footer);
    document.body.append(main);
    // Focus needs the button to be in the document already, so this follows the append. A
    // defaultId outside the list focuses nothing.
    buttons[box.defaultId]?.focus();
    window.addEventListener('keydown', (event) => {
      if (event.key === 'Escape') answer(box.cancelId);
    });
    // Measured last, with all content in place. Rounding up keeps a fraction of a pixel from being
    // cut off: 181.2 is sent as 182.
    bridge.send(box.channel, 'size', Math.ceil(main.getBoundingClientRect().height));
  };
  document.addEventListener('DOMContentLoaded', build);
}
