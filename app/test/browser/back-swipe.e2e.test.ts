/*
 * Checks that a swipe from the left edge closes one layer at a time: first the picture, then the
 * list of shared materials beneath it. It also checks that the list opens again on the tab it was
 * left on. A chat with one picture is prepared through the service, and touches are sent through
 * the browser's debugging protocol.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { paintLandscape } from '@nadri/local-service/demonstration/pictures';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { BrowserProfile } from './browser';
import { signIn } from './signed-in';

const VIEW = { sky: [80, 120, 180], horizon: [250, 200, 160], hills: [50, 70, 90], sun: [0.5, 0.3] } as const;

let service: LocalService;
const profile = new BrowserProfile();

beforeAll(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
});
afterAll(async () => {
  await profile.remove();
  await service.close();
});

it('closes pictures and what was shared in a chat with a swipe from the left edge, and opens it where it was left', async () => {
  const anna = await TestClient.register(service.origin, 'Анна');
  const group = { title: 'Озеро', participantIds: [], cryptoMode: 'legacy_plain' };
  const { chatId } = (await anna.post('/chats/group', group)).body;
  const form = new FormData();
  form.append('displayMode', 'media');
  const picture = new Uint8Array(paintLandscape(VIEW, { width: 90, height: 60 }));
  form.append('file', new Blob([picture], { type: 'image/png' }), 'озеро.png');
  const { attachment } = (await anna.post(`/chats/${chatId}/attachments`, form)).body;
  // The upload alone does not post the picture; the message refers to it by the id the service
  // returned.
  const message = { attachmentIds: [attachment.id], clientMessageId: crypto.randomUUID() };
  await anna.post(`/chats/${chatId}/messages`, message);

  const page = await signIn(profile, anna);
  await page.setViewportSize({ width: 390, height: 800 });
  await page.getByRole('navigation', { name: 'Чаты' }).getByText('Озеро').click();
  // Playwright's own touchscreen can just tap, so the moving finger needs a protocol session.
  const session = await page.context().newCDPSession(page);
  await session.send('Emulation.setTouchEmulationEnabled', { enabled: true });
  /** As a finger does, whose movement the browser may take for scrolling. */
  const swipe = async () => {
    // Without x the list of points is empty, as the protocol requires for touchEnd, when no finger
    // is left.
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', x?: number) =>
      session.send('Input.dispatchTouchEvent', { type, touchPoints: x === undefined ? [] : [{ x, y: 600 }] });
    // Starts 6 pixels from the edge and moves on in eleven steps, from 30 to 270, at an unchanged
    // height.
    await touch('touchStart', 6);
    for (let x = 30; x <= 270; x += 24) await touch('touchMove', x);
    await touch('touchEnd');
  };
  const materials = page.getByText('Материалы: Озеро');
  const viewer = page.locator('[data-slot="image-viewer-surface"]');
  await page.getByRole('button', { name: 'Открыть медиа, файлы и ссылки чата' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Открыть озеро.png' }).click();
  await viewer.getByAltText('озеро.png').waitFor();
  await swipe();
  await viewer.waitFor({ state: 'detached', timeout: 5000 });
  // One swipe must not close both layers, so the materials are still there.
  expect(await materials.count()).toBe(1);
  // The browser's history follows the viewer a moment later, and ends a swipe that has begun by then.
  await page.waitForFunction(() => history.state.nadriNavigation.layers === 1);
  // Leaves the list on a tab chosen by hand, which the last line expects to find selected again.
  await page.getByRole('tab', { name: 'Файлы' }).click();
  await swipe();
  await materials.waitFor({ state: 'detached', timeout: 5000 });
  await page.getByRole('button', { name: 'Открыть медиа, файлы и ссылки чата' }).click();
  await page.getByRole('tab', { name: 'Файлы', selected: true }).waitFor({ timeout: 5000 });
});
