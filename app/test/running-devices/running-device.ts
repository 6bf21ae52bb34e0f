/*
 * Makes a real installed application usable as a test device. `PageDevice` calls the overrides
 * here to start the application with a page script, load the bundled page entry into its page and
 * remove the installation. The installation belongs to the device and the bundle is shared by all
 * devices of the module.
 */
import { join } from 'node:path';
import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import { Installation, type RunningApplication } from '../support/application';
import { PageDevice } from './page-device';

/**
 * Holds the promise and not the text, so devices that start side by side wait for one build.
 */
let bundle: Promise<string> | undefined;

async function bundlePageEntry(): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [join(import.meta.dirname, 'page-entry.ts')],
    bundle: true,
    write: false,
    minify: true,
    format: 'iife',
    platform: 'browser',
    target: 'chrome120',
  });
  return outputFiles[0]!.text;
}

/** An installed application. */
export class RunningDevice extends PageDevice<RunningApplication> {
  readonly #installation = new Installation();

  /**
   * Constructing launches nothing; `start` below does both.
   */
  private constructor(
    origin: string,
    private readonly environment: Record<string, string>,
  ) {
    super(origin);
  }

  /** A new installation where nobody is signed in. */
  static async start(origin: string, environment: Record<string, string>): Promise<RunningDevice> {
    const device = new RunningDevice(origin, environment);
    await device.launch();
    return device;
  }

  /** Where it stores everything. */
  get folder(): string {
    return this.#installation.folder;
  }

  get application(): RunningApplication {
    return this.host;
  }

  protected override start(pageScript: string): Promise<RunningApplication> {
    // The spread comes first, so the device's own origin and page script win over entries of the
    // same name.
    const environment = {
      ...this.environment,
      NADRI_API_ORIGIN: this.origin,
      NADRI_TEST_PAGE_SCRIPT: pageScript,
    };
    return this.#installation.start({ environment });
  }

  protected override async loadEntry(page: Page): Promise<void> {
    bundle ??= bundlePageEntry();
    await page.evaluate(await bundle);
  }

  protected override remove(): Promise<void> {
    return this.#installation.remove();
  }
}
