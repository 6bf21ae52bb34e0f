/*
 * Puts people into media rooms from pages of a browser that the test drives, so that it can see
 * what one of them receives from another. The page script is bundled once, when the module is
 * loaded, and `open` evaluates it in each new page. The other instance methods call the `visitor`
 * global there, so they need a page that has come through `open`. `join` does the whole way in:
 * page, token, room.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { findBrowser } from '@nadri/desktop-platform/engine/find-browser';
import type { LocalService } from '@nadri/local-service';
import type { MediaGrant } from '@nadri/local-service/media/media-rooms';
import { build } from 'esbuild';
import type { RoomOptions } from 'livekit-client';
import { type Browser, chromium, type Page } from 'playwright-core';
import { HEADLESS_ENGINE } from '../support/application';
import type { Reception, VisitorPage } from './visitor-page';

declare global {
  /** In the page. */
  var visitor: VisitorPage;
}

/**
 * The flags replace camera and microphone with synthetic ones, accept the permission prompt and
 * let sound play without a click, so no step waits for hardware or a person.
 */
export async function startEngine(): Promise<Browser> {
  return chromium.launch({
    executablePath: existsSync(HEADLESS_ENGINE) ? HEADLESS_ENGINE : findBrowser({}),
    args: [
      '--in-process-gpu',
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
      '--autoplay-policy=no-user-gesture-required',
    ],
  });
}

/**
 * One promise holds the bundle as text, and nothing is written to disk. It is an IIFE because
 * `evaluate` runs a plain script, where an `import` would be a syntax error.
 */
const script = build({
  entryPoints: [join(import.meta.dirname, 'visitor-page.ts')],
  bundle: true,
  write: false,
  format: 'iife',
}).then(({ outputFiles }) => outputFiles[0]!.text);

export interface VisitOptions extends Partial<MediaGrant> {
  room: string;
  client?: Pick<RoomOptions, 'singlePeerConnection'>;
}

/** Somebody in a media room, with a page of his own. */
export class Visitor {
  private constructor(
    readonly identity: string,
    readonly page: Page,
  ) {}

  static async open(browser: Browser, { origin }: LocalService, identity: string): Promise<Visitor> {
    const page = await browser.newPage();
    // Another origin than the service's, as in the application.
    await page.goto(origin.replace('127.0.0.1', 'localhost'));
    // Has to come after the navigation, which would throw away the globals of the page before it.
    await page.evaluate(await script);
    return new Visitor(identity, page);
  }

  static async join(
    browser: Browser,
    service: LocalService,
    identity: string,
    { client = {}, ...grant }: VisitOptions,
  ): Promise<Visitor> {
    const visitor = await Visitor.open(browser, service, identity);
    const sources = ['microphone', 'camera', 'screen_share', 'screen_share_audio'] as const;
    // The grant is spread last and so wins: `sources: ['camera']` in the options replaces all four
    // defaults.
    const token = service.service.media.token({ identity, name: identity, sources, ...grant });
    await visitor.enter(service.origin, token, client);
    return visitor;
  }

  /**
   * `evaluate` takes a single argument and its function cannot see this scope, so the values
   * travel in one object.
   */
  enter(origin: string, token: string, client: VisitOptions['client'] = {}): Promise<void> {
    const values = { origin, token, client };
    return this.page.evaluate(({ origin, token, client }) => visitor.join(origin, token, client), values);
  }

  received(): Promise<Reception[]> {
    return this.page.evaluate(() => visitor.received());
  }

  /** What arrives of one track, or nothing. */
  async receivedFrom(identity: string, source: string): Promise<Reception | undefined> {
    return (await this.received()).find((one) => one.from === identity && one.source === source);
  }

  events(): Promise<string[]> {
    return this.page.evaluate(() => visitor.events);
  }

  people(): Promise<string[]> {
    return this.page.evaluate(() => visitor.people());
  }
}
