import type { PageBridge } from './bridge-calls';

/** What the host puts before each bridge script. */
declare global {
  const bridge: PageBridge;
  const hostPlatform: string;
}
