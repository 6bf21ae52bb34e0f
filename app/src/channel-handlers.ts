/*
 * Connects every channel of the contract to the part of the application that does its work.
 * `createChannelHandlers` builds the table that `registerChannels` calls once window, session and
 * arguments have passed its checks, so handlers don't repeat those checks. `currentStates` holds
 * the answers for refused calls that are told the present state instead. Most handlers pass
 * straight on to one service; the longer ones keep several parts in step, such as global input and
 * the page after a settings change, or the viewer, notifications and session on sign-out.
 */
import type { PlatformWindow } from '@nadri/desktop-platform/platform';
import type { CloseRequestController } from './app-lifecycle';
import type { ApplicationQuit } from './application-quit';
import type { StoredSessionKeeper } from './auth/stored-session';
import type { CloseBehavior, InputSettingsUpdateResult } from './bridge/types';
import type { ChannelHandlers, CurrentStates } from './channel-registration';
import type { DeepLinks } from './deep-links';
import type { DesktopSettingsStore } from './desktop-settings';
import type { HostContext, HostServices } from './host-services';
import type { LaunchAtLoginController } from './launch-at-login';
import type { MainWindow } from './main-window';

/** What the channels reach of the application's shell. */
export interface Shell {
  context: HostContext;
  services: HostServices;
  mainWindow: MainWindow;
  quit: ApplicationQuit;
  session: StoredSessionKeeper;
  links: DeepLinks;
  settings: DesktopSettingsStore;
  closeRequests: CloseRequestController;
  launchAtLogin: LaunchAtLoginController;
  /**
   * Takes an unknown value, so the implementation has to tell valid behaviors from others itself.
   * What it returns becomes the answer of the set channel.
   */
  setCloseBehavior(value: unknown): CloseBehavior;
}

/**
 * Reads the state when a call is refused, not when the table is made, so a refused caller hears
 * the values of that moment. Nothing here changes a setting.
 */
export function currentStates({ settings, launchAtLogin }: Shell): CurrentStates {
  // The two launch-at-login answers have different sources: a refused get reads the stored setting
  // and marks it `ok: false`, while a refused set asks the controller for its own result.
  return {
    'app-settings:set-close-behavior': () => settings.get().closeBehavior,
    'app-settings:get-launch-at-login': () => ({ enabled: settings.get().launchAtLogin, ok: false }),
    'app-settings:set-launch-at-login': () => launchAtLogin.get(),
  };
}

export function createChannelHandlers(shell: Shell): ChannelHandlers {
  // These parts are taken once, when the table is made, so a field of `shell` replaced later
  // wouldn't reach the handlers that use them. The handlers that go through `shell` itself read it
  // at each call.
  const { context, services, mainWindow, quit, session, links, settings } = shell;
  const { platform } = context;
  const { updates, inputSettings, globalInput, attachments, imageViewer, streamViewers } = services;

  // Shared by the two channels that change input settings. A refused change, for example `ok:
  // false` with a `conflictAction`, goes back to the caller unchanged and nobody else hears of it.
  // Bindings captured by the global input don't pass here; their save callback sends the same
  // event itself.
  const applyInputSettings = (result: InputSettingsUpdateResult) => {
    if (result.ok && result.settings) {
      // Global input gets the settings before the page does, so the host already works with them
      // when the page hears of the change.
      globalInput.updateSettings(result.settings);
      mainWindow.send('input-settings:changed', result.settings);
    }
    return result;
  };

  // The calling window follows the channel's declared arguments, whatever number the page really
  // sent: `editor:command` declares one, so the sender comes second, and
  // `audio:ensure-output-unmuted` declares none, so `unmute` gets it first. Handlers without use
  // for the sender leave it out. Only channels of the kind `request` are typed to answer with a
  // promise; the others have to answer directly.
  return {
    'updater:get-state': () => updates.state(),
    'updater:check': () => updates.check('manual'),
    'updater:download': () => updates.download(),
    'updater:install': () => updates.install(),
    'updater:postpone': () => updates.postpone(),
    'updater:dismiss-post-update-summary': () => updates.dismissPostUpdateSummary(),
    'updater:ui-delivered': (stage, targetVersion) => updates.reportUiDelivered(stage, targetVersion),

    'crypto:recovery-screen': (active) => quit.setRecoveryScreen(active),
    'crypto:save-recovery-file': (code) => services.utilities.saveRecoveryFile(code),
    'crypto:invoke': (userId, op, input) => services.crypto.invoke(userId, op, input),
    'history:purge-resources': async () => {
      // Closes the viewer, where the page's own `image-viewer:close` only hides it. This comes
      // before the clear, so the clear doesn't start with the viewer still in use.
      imageViewer.close({ restoreFocus: false });
      // The caller's answer waits for the clear, and a failed clear rejects the request.
      await platform.session.clearHttpCache();
    },
    'crypto:preview-resource': (url, image) => services.utilities.previewResource(url, image),

    'save-session': (stored) => {
      session.persist(stored);
      // Says only that `persist` returned without throwing.
      return true;
    },
    'remove-token': () => {
      // Signing out takes down what belongs to the user before the session itself goes.
      imageViewer.close({ restoreFocus: true });
      globalInput.reset();
      // The next user of this computer would read them.
      void services.notifications.closeAll();
      // Doesn't wait for the notifications to close, so the session ends within this call. From
      // here on, channels that need a session are refused.
      session.clear();
      return true;
    },
    'get-token': () => context.accessToken(),
    'get-session': () => session.current,

    'input-settings:get': () => inputSettings.get(),
    'input-settings:set-activation-mode': (mode) =>
      applyInputSettings(inputSettings.setMicrophoneActivationMode(mode)),
    'keybindings:set': (action, binding) => applyInputSettings(inputSettings.setBinding(action, binding)),
    'keybindings:capture-start': (action) => globalInput.startCapture(action),
    'keybindings:capture-cancel': () => globalInput.cancelCapture(),

    'app-settings:get-close-behavior': () => settings.get().closeBehavior,
    'app-settings:set-close-behavior': (behavior) => shell.setCloseBehavior(behavior),
    'app-settings:get-launch-at-login': () => shell.launchAtLogin.get(),
    'app-settings:set-launch-at-login': (enabled) => shell.launchAtLogin.set(enabled),
    'app-close:respond': (result) => shell.closeRequests.respond(result),
    'app-close:renderer-ready': () => {
      // The drop comes before the announcement, so it can only concern a dialog from before this
      // page reported ready.
      shell.closeRequests.dropPageDialog();
      mainWindow.announceCloseDialog();
    },
    'app:shutdown-ready': (requestId) => quit.releasePage(requestId),

    'clipboard:write-text': (text) => platform.clipboard.writeText(text),
    'editor:command': (command, sender) => sender.editCommand(command),
    'invite:consume': () => links.consumeInviteToken(),
    'user-link:consume': () => links.consumeUsername(),
    'notifications:get-sound-url': () => services.sounds.messageSoundUrl(),
    'sounds:get-data': (name) => services.sounds.data(name),
    'audio:ensure-output-unmuted': unmute,
    'telemetry:get-resource-metrics': () => services.telemetry.resourceMetrics(),
    'telemetry:get-runtime-diagnostics': () => services.telemetry.runtimeDiagnostics(),
    'notifications:show': (payload) => services.notifications.show(payload),

    'attachments:save-decrypted': (request) => attachments.saveDecrypted(request),
    'attachments:save': (request) => attachments.save(request),
    'attachments:upload-s3-part': (request) => attachments.uploadPart(request),
    'attachments:cancel-s3-part': (requestId) => attachments.cancelPart(requestId),

    'display-media:list-sources': () => services.screenSources.list(),
    'display-media:select-source': (sourceId, systemAudio) =>
      services.screenSources.select(sourceId || null, systemAudio),

    'stream-viewer:open': (payload) => streamViewers.open(payload),
    'stream-viewer:frame': (streamId, frame) => streamViewers.sendFrame(streamId, frame),
    'stream-viewer:end': (streamId) => streamViewers.end(streamId),
    'stream-viewer:toggle-fullscreen': (sender) => streamViewers.toggleFullscreen(sender),

    'image-viewer:open': (payload) => imageViewer.open(payload),
    'image-viewer:get-state': () => imageViewer.state(),
    'image-viewer:get-image-source': (id) => imageViewer.imageSource(id),
    'image-viewer:save-original': (id) => imageViewer.saveOriginal(id),
    'image-viewer:set-active-index': (index) => imageViewer.setActiveIndex(index),
    'image-viewer:close': () => imageViewer.hide(),

    'links:open-external': (url) => services.utilities.openExternal(url),

    'send-request': (endpoint, body) => services.legacyChats.sendRequest(endpoint, body),
    'get-chats': () => services.legacyChats.chats(),
    'get-messages': (chatId) => services.legacyChats.messages(chatId),
    'send-message': (chatId, text) => services.legacyChats.sendMessage(chatId, text),
    'create-group-chat': (name, userIds) => services.legacyChats.createGroupChat(name, userIds),
    'get-participants': (chatId) => services.legacyChats.participants(chatId),
    'mark-as-read': (messageId, chatId) => services.legacyChats.markAsRead(messageId, chatId),
  };
}

/**
 * Turns the sound of the calling window back on and reports both the state found and the state
 * left.
 */
async function unmute(sender: PlatformWindow) {
  const wasMuted = await sender.audio.isMuted();
  if (wasMuted) await sender.audio.setMuted(false);
  // Asks again after the change instead of assuming that it worked: `wasMuted: true, isMuted:
  // true` means the window stayed muted. A window that wasn't muted gives false for both, with no
  // second question.
  return { wasMuted, isMuted: wasMuted && (await sender.audio.isMuted()) };
}
