import { platformAdapter } from '#platform';
import { boot } from '../shell/session/boot';

platformAdapter.webApp?.start();
platformAdapter.webPush?.start();
boot();
