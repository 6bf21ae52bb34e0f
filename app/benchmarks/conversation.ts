/**
 * Prints how fast a conversation opens and scrolls, beside an empty list on the same machine. Run it after
 * `npm run build` with `npx tsx app/benchmarks/conversation.ts`.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { startLocalService } from '@nadri/local-service';
import { fillWithDemonstration } from '@nadri/local-service/demonstration/demonstration';
import { DEMONSTRATION_PASSWORD } from '@nadri/local-service/demonstration/players';
import { Installation, keepRecoverySet, logIn } from '../test/support/application';

const LONG_CHAT = 'Дневник погоды';
const OTHER_CHAT = 'Вера Лебедева';
const FRAMES = 300;
const SETTLING_MS = 3000;
const TYPED = 'Завтра обещают дождь, возьми куртку';
/**
 * The name under which the page keeps the list of changes on its window, shared by the two scripts
 * that fill and read it.
 */
const CHANGES = 'changesWhileTyping';

const folder = mkdtempSync(join(tmpdir(), 'nadri-conversation-'));
const dataFolder = join(folder, 'service');
// Fills the folder before the service starts on it.
await fillWithDemonstration(dataFolder);
const service = await startLocalService({ dataFolder, port: 0 });
const installation = new Installation();
const { page } = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
await page.setViewportSize({ width: 1280, height: 800 });
await logIn(page, 'anna@nadri.example', DEMONSTRATION_PASSWORD);
await keepRecoverySet(page);
await page.getByText(LONG_CHAT).first().waitFor();

/** From the click on the chat until its messages are painted. */
const open = (title: string) =>
  page.evaluate(async (name) => {
    const entries = [...document.querySelectorAll<HTMLElement>('nav button')];
    const start = performance.now();
    entries.find((entry) => entry.textContent?.includes(name))?.click();
    while (
      document.querySelector('main h2')?.textContent !== name ||
      !document.querySelector('main [data-row-key]')
    ) {
      await new Promise((resolve) => requestAnimationFrame(resolve));
    }
    await new Promise((resolve) => requestAnimationFrame(resolve));
    return performance.now() - start;
  }, title);

/** Frame times while the open list scrolls back, loading older pages on its way. */
const scroll = (pixels: number) =>
  page.evaluate(
    async ([frames, step]) => {
      const list = document.querySelector('[data-slot="message-scroller-viewport"]');
      const times: number[] = [];
      let last = performance.now();
      for (let count = 0; count < frames!; count++) {
        // An event made by a script does not scroll anything by itself. It only reaches the
        // listeners, and the next line moves the list.
        list?.dispatchEvent(new WheelEvent('wheel'));
        if (list) list.scrollTop -= step!;
        await new Promise((resolve) => requestAnimationFrame(resolve));
        const now = performance.now();
        times.push(now - last);
        last = now;
      }
      // Sorted, because print picks its values by position.
      return times.sort((one, other) => one - other);
    },
    [FRAMES, pixels],
  );

const devTools = await page.context().newCDPSession(page);
// Counts the time that the page's thread worked, whatever else the machine does.
await devTools.send('Performance.enable', { timeDomain: 'threadTicks' });
const workOfPage = async () => {
  const { metrics } = await devTools.send('Performance.getMetrics');
  return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000;
};

const print = (name: string, times: number[]) => {
  // Expects sorted times. Of 300 the median is at index 149, the 95 % value at 284 and the longest
  // at 299.
  const at = (part: number) => `${times[Math.floor((times.length - 1) * part)]?.toFixed(0)} ms`.padStart(8);
  console.log(name.padEnd(28), 'median', at(0.5), ' 95 %', at(0.95), ' longest', at(1));
};

console.log(`opening a chat of 12,000      ${(await open(LONG_CHAT)).toFixed(0)} ms`);
// The same loop without movement, as a measure of the machine to set the scrolling against.
print('standing still', await scroll(0));
const before = await workOfPage();
print('scrolling back', await scroll(60));
console.log(`work for each frame           ${(((await workOfPage()) - before) / FRAMES).toFixed(1)} ms`);
// Leaves the long chat, so that opening it again has something to do.
await open(OTHER_CHAT);
console.log(`opening it again              ${(await open(LONG_CHAT)).toFixed(0)} ms`);

await page.getByRole('combobox', { name: 'Новое сообщение' }).click();
// The first letter is typed and left to settle, so that what changes only when a draft begins is
// not counted with the keystrokes.
await page.keyboard.type('Н');
await page.waitForTimeout(SETTLING_MS);
// Notes each change in the document outside the composer. The composer is found from the focused
// element, so the field must have been clicked before; if none were found, all changes would be
// noted.
await page.evaluate((key) => {
  const changed: string[] = [];
  Object.assign(window, { [key]: changed });
  const all = { subtree: true, childList: true, attributes: true, characterData: true };
  const composer = document.activeElement?.closest('[class*="_area_"]');
  new MutationObserver((changes) => {
    for (const { target } of changes) {
      // A text node has no markup of its own, so its parent is noted in its place.
      const element = target instanceof Element ? target : target.parentElement;
      if (!composer?.contains(target)) changed.push(element?.outerHTML.slice(0, 80) ?? '');
    }
  }).observe(document.body, all);
}, CHANGES);
const beforeTyping = await workOfPage();
await page.keyboard.type(TYPED, { delay: 50 });
/**
 * An average over the 35 characters: 70 ms of work would print as 2.0 ms.
 */
const typing = ((await workOfPage()) - beforeTyping) / TYPED.length;
const changed = await page.evaluate((key) => Reflect.get(window, key) as string[], CHANGES);
console.log(
  `work for each keystroke       ${typing.toFixed(1)} ms, changes outside the composer: ${changed.length}`,
);
// The count above includes repeats, while each distinct element is listed once.
for (const element of new Set(changed)) console.log(`  ${element}`);

await installation.remove();
await service.close();
// The service's data lies inside this folder, so it goes only after the service has closed.
rmSync(folder, { recursive: true, force: true });
process.exit();
