import { installBridge, lockFrame } from '#page/bridge';
import { installWindowFrame } from '#page/window-frame';
import type { FrameSettings } from '../windows/frame-messages';
import { packFrame, unpackFrame } from './frames';
import { BLANK_PATH, MAX_MESSAGE_BYTES, PAGE_ORIGIN } from './page-server';

export const CAPTURE_CHANNEL = 'platform:capture';

/** Some loaders wrap named functions in this helper; sent source text has to bring it along. */
const HELPERS = 'const __name = (value) => value;';

const IS_OWN_PAGE = `location.origin === ${JSON.stringify(PAGE_ORIGIN)} && !location.pathname.startsWith(${JSON.stringify(BLANK_PATH)})`;

/** Source of the page's end of the bridge, with the window's own script on top. */
export function bridgeSource(token: string, windowScript: string): string {
  const settings = {
    token,
    pageOrigin: PAGE_ORIGIN,
    captureChannel: CAPTURE_CHANNEL,
    maxMessageBytes: MAX_MESSAGE_BYTES,
  };
  return `(() => {
    ${HELPERS}
    if (window !== top) return (${lockFrame})();
    if (!(${IS_OWN_PAGE})) return;
    const bridge = (${installBridge})(${JSON.stringify(settings)}, { packFrame: ${packFrame}, unpackFrame: ${unpackFrame} });
    (function (bridge) {\n${windowScript}\n})(bridge);
  })()`;
}

export function windowFrameSource(settings: FrameSettings): string {
  return `(() => {
    ${HELPERS}
    if (window === top && ${IS_OWN_PAGE}) (${installWindowFrame})(${JSON.stringify(settings)});
  })()`;
}
