/*
 * Builds the services behind the channels from one host context. Most of them need only that
 * context. The input settings store and the crypto store are made first, because the store is
 * shared by the channels and the global input, and the crypto store must be closed when the
 * application quits. `createGlobalInput` connects key capture with the settings store and the main
 * page.
 */
import { join } from 'node:path';
import { AttachmentFiles } from './attachments/attachment-files';
import { type Core, CoreProcesses } from './e2ee/core-processes';
import { DesktopCryptoStore } from './e2ee/desktop-crypto-store';
import type { HostContext, HostServices } from './host-services';
import { GlobalInputController } from './input/global-input-controller';
import { InputSettingsStore } from './input/input-settings-store';
import { applicationFolder, coreProgram, resourcesFolder } from './installation';
import { NativeNotifications } from './notifications/native-notifications';
import { SystemSounds } from './notifications/system-sounds';
import { RuntimeTelemetry } from './telemetry/runtime-telemetry';
import { createUpdates } from './updates/create-updates';
import { HostUtilities } from './utilities/host-utilities';
import { LegacyChats } from './utilities/legacy-chats';
import { ImageViewer } from './viewers/image-viewer';
import { ScreenSources } from './viewers/screen-sources';
import { StreamViewers } from './viewers/stream-viewers';

/**
 * `core` can be passed in to run the crypto store on something other than the core processes,
 * which are the default.
 */
export function createHostServices(
  context: HostContext,
  core: Core = new CoreProcesses(coreProgram),
): HostServices {
  const { platform } = context;
  const { app, secretStore } = platform;
  const crypto = new DesktopCryptoStore(join(app.userDataPath, 'e2ee'), core, secretStore);
  // Registered as soon as the store exists, so that every way of quitting that reaches this event
  // closes it.
  app.onWillQuit(() => crypto.close());
  // A failed write is only logged here; the callback tells the user nothing.
  const inputSettings = new InputSettingsStore(join(app.userDataPath, 'input-settings.json'), (error) =>
    console.error('[Desktop] Failed to persist input settings', error),
  );
  return {
    updates: createUpdates(context, applicationFolder),
    inputSettings,
    globalInput: createGlobalInput(context, inputSettings),
    notifications: new NativeNotifications(context),
    sounds: new SystemSounds(join(resourcesFolder, 'sounds'), `${platform.windows.pageOrigin}/sounds`),
    attachments: new AttachmentFiles(context),
    imageViewer: new ImageViewer(context),
    streamViewers: new StreamViewers(context),
    screenSources: new ScreenSources(platform),
    telemetry: new RuntimeTelemetry(platform),
    crypto,
    utilities: new HostUtilities(context),
    legacyChats: new LegacyChats(context),
  };
}

/**
 * Must get the same store that the channels use. With a second one, a captured binding would be
 * missing from what `input-settings:get` answers.
 */
function createGlobalInput(
  { platform, sendToMain }: HostContext,
  inputSettings: InputSettingsStore,
): GlobalInputController {
  return new GlobalInputController({
    hook: platform.input,
    settings: inputSettings.get(),
    // Saves a binding that the user pressed during a capture. On a conflict the page gets no
    // change event, but the controller still gets the result and with it the conflicting action.
    saveCapturedBinding: (action, binding) => {
      const result = inputSettings.setBinding(action, binding);
      // The page knows the new binding before it hears that the capture is over.
      if (result.ok && result.settings) sendToMain('input-settings:changed', result.settings);
      return result;
    },
    emit: sendToMain,
  });
}
