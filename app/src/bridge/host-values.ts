import type { PageBridge } from '@nadri/desktop-platform/page-bridge';

/** What the host puts before each bridge script. */
declare global {
  const bridge: PageBridge;
  const hostPlatform: string;
}
