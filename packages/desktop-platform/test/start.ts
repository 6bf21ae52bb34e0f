/*
 * Starts a complete platform for a test, with defaults for whatever the test leaves out, and runs
 * scripts in its pages. The platform is returned only after its engine has started, together with
 * a stop() that quits, waits for the exit call and then clears up.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  type CreatedPlatform,
  createDesktopPlatform,
  type EngineOptions,
  type PlatformSetup,
} from '../src/index';
import type { BrowserWindow } from '../src/windows/browser-window';

export const pagesFolder = join(import.meta.dirname, 'pages');

/** Gives the page the whole bridge, which an application never does. */
export const OPEN_BRIDGE = "bridge.expose('api', bridge);";

export interface TestPlatform extends CreatedPlatform {
  stop(): Promise<void>;
}

export async function startPlatform(
  setup: Partial<PlatformSetup> = {},
  engine: Partial<EngineOptions> = {},
): Promise<TestPlatform> {
  const userDataPath = setup.userDataPath ?? mkdtempSync(join(tmpdir(), 'nadri-platform-'));
  // Stands in for process.exit, so quitting resolves a promise and the test's process lives on. A
  // caller that passes its own exit replaces this one, and stop() would then wait without end.
  let ended = (_code: number) => {};
  const end = new Promise<number>((resolve) => {
    ended = resolve;
  });
  const platform = createDesktopPlatform({
    appName: 'nadri-test',
    userDataPath,
    resourcesPath: pagesFolder,
    isPackaged: false,
    headless: true,
    exit: ended,
    ...setup,
  });
  const stop = async () => {
    platform.app.quit();
    await end;
    // Only a folder made here is deleted, and only after the exit call, when the platform is done
    // with it.
    if (!setup.userDataPath) rmSync(userDataPath, { recursive: true, force: true, maxRetries: 5 });
  };
  await platform.app.start({
    pagesFolder,
    contentSecurityPolicy:
      "default-src 'self'; connect-src 'self' http://127.0.0.1:*; img-src 'self' http: data:",
    saveDownload: async () => {},
    ...engine,
  });
  return Object.assign(platform, { stop });
}

/** The page's side of a test. */
export function inPage<T = unknown>(window: unknown, expression: string): Promise<T> {
  // PlatformWindow does not offer evaluate, hence the cast. T is the caller's claim about the
  // result; nothing checks it.
  return (window as BrowserWindow).evaluate(expression) as Promise<T>;
}
