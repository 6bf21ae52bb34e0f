/*
 * Puts the main page's functions, events and platform name on `desktopApi`.
 */
import './host-values';
import { bridgeCalls } from './bridge-calls';
import { createDesktopApi } from './desktop-api';

bridge.expose('desktopApi', createDesktopApi(bridgeCalls(bridge), bridge.on, hostPlatform));
