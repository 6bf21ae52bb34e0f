/*
 * Starts the web application, holding its build's pages before anything else runs.
 */
import { platformAdapter } from '#platform';
import { boot } from '../shell/session/boot';
import { holdPages } from './hold-pages';

holdPages();
platformAdapter.webApp?.start();
platformAdapter.webPush?.start();
boot();
