import { platformAdapter } from '#platform';
import { BUILD_ID } from '../core/client-observation';
import { boot } from '../shell/session/boot';
import { pagesOfBuild } from './service-worker/pages-of-build';

// Held until the tab closes.
void navigator.locks?.request(pagesOfBuild(BUILD_ID), { mode: 'shared' }, () => new Promise(() => {}));
platformAdapter.webApp?.start();
platformAdapter.webPush?.start();
boot();
