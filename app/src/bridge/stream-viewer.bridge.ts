/*
 * Puts the stream viewer's functions on its page as `streamViewer`.
 */
import './host-values';
import { bridgeCalls } from './bridge-calls';
import { createStreamViewerApi } from './viewer-apis';

bridge.expose('streamViewer', createStreamViewerApi(bridgeCalls(bridge)));
