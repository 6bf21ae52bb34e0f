import type { Page } from 'playwright-core';
import type { PageSide } from '../running-devices/between';
import { PageDevice, type PageHost } from '../running-devices/page-device';
import { BrowserProfile } from './browser';

declare const protectedChats: PageSide;

/** A tab with the application. */
export class BrowserTab implements PageHost {
  readonly ended: Promise<unknown>;

  constructor(readonly page: Page) {
    this.ended = new Promise((resolve) => {
      page.once('crash', resolve);
      page.once('close', resolve);
    });
  }

  api(name: string, ...args: unknown[]): Promise<never> {
    return this.page.evaluate(([member, given]) => protectedChats.platform(member, given) as never, [
      name,
      args,
    ] as const);
  }

  kill(): void {
    void this.page
      .context()
      .newCDPSession(this.page)
      .then((session) => session.send('Page.crash'))
      .catch(() => {});
  }
}

/** A tab of an ordinary browser with the application, as `buildTestPages` builds it. */
export class BrowserDevice extends PageDevice<BrowserTab> {
  private constructor(
    origin: string,
    private readonly profile: BrowserProfile,
  ) {
    super(origin);
  }

  static async start(origin: string, profile = new BrowserProfile()): Promise<BrowserDevice> {
    const device = new BrowserDevice(origin, profile);
    await device.launch();
    return device;
  }

  /** Another tab of the same browser; it closes with the browser. */
  openTab(): Promise<BrowserDevice> {
    return BrowserDevice.start(this.origin, this.profile);
  }

  protected override async start(pageScript: string): Promise<BrowserTab> {
    const page = await (await this.profile.open()).newPage();
    if (pageScript) await page.addInitScript(pageScript);
    await page.goto(this.origin);
    await this.loadEntry(page);
    return new BrowserTab(page);
  }

  /** As a module of the pages' own build, it shares the platform and the session of the page around it. */
  protected override async loadEntry(page: Page): Promise<void> {
    await page.evaluate("import('/assets/page-entry.js')");
  }

  protected override remove(): Promise<void> {
    return this.profile.remove();
  }
}
