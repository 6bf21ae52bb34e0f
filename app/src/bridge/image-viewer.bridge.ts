/*
 * Puts the image viewer's functions on its page as `imageViewer`.
 */
import './host-values';
import { bridgeCalls } from './bridge-calls';
import { createImageViewerApi } from './viewer-apis';

bridge.expose('imageViewer', createImageViewerApi(bridgeCalls(bridge)));
