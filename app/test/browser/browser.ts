import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type BrowserContext, chromium } from 'playwright-core';
import { findBrowser } from '../../../packages/desktop-platform/src/engine/find-browser';
import { HEADLESS_ENGINE, PATIENCE_MS } from '../support/application';

/** One person's browser: its profile outlives what is started on it. */
export class BrowserProfile {
  readonly folder = mkdtempSync(join(tmpdir(), 'nadri-browser-'));
  #context: BrowserContext | undefined;

  /** The lighter engine shows no notifications, and only one with a screen lets the user click them. */
  constructor(
    private readonly switches: readonly string[] = [],
    private readonly engine: 'lighter' | 'whole' | 'on screen' = 'lighter',
  ) {}

  /** The running browser, or a new one. */
  async open(): Promise<BrowserContext> {
    return this.#context ?? (await this.start());
  }

  async start(): Promise<BrowserContext> {
    const { NADRI_BROWSER: setting, PATH: path } = process.env;
    const isLighter = this.engine === 'lighter' && !setting && existsSync(HEADLESS_ENGINE);
    this.#context = await chromium.launchPersistentContext(this.folder, {
      executablePath: isLighter ? HEADLESS_ENGINE : findBrowser({ setting, path }),
      headless: this.engine !== 'on screen',
      args: [
        '--no-sandbox',
        '--in-process-gpu',
        '--use-fake-device-for-media-stream',
        '--use-fake-ui-for-media-stream',
        ...this.switches,
      ],
      viewport: { width: 1280, height: 800 },
    });
    this.#context.setDefaultTimeout(PATIENCE_MS);
    return this.#context;
  }

  async close(): Promise<void> {
    await this.#context?.close();
    this.#context = undefined;
  }

  async remove(): Promise<void> {
    await this.close();
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
