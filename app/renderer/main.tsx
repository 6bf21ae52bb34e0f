/*
 * Starts the renderer; all further work happens in `boot`.
 */
import { boot } from './shell/session/boot';

boot();
