/*
 * Turns methods with ordinary parameters into calls on the contract's channels. The channel's kind
 * decides what comes back: a promise from `request`, the answer itself from `call`, nothing from
 * `send`. Subscriptions run the other way: they take a callback and, except for `onMessage`,
 * return the function that removes it. The quit uses both directions, an event with an id that the
 * page returns on a channel of its own once its callback has settled. No state is kept here
 * between calls.
 */
import type { PageBridge } from '@nadri/desktop-platform/page-bridge';
import type { BridgeCalls } from './bridge-calls';
import type { EventPayload } from './contract';
import type {
  CloseBehavior,
  CloseDialogResult,
  DeliveredUpdateStage,
  DesktopImageViewerOpenPayload,
  DesktopNotificationPayload,
  EditorCommand,
  Keybinding,
  KeybindingAction,
  MicrophoneActivationMode,
  StreamViewerOpenPayload,
  SystemSoundName,
  UpdateStage,
} from './types';

/** The object `desktopApi` of the main window's page. It only hands on; the host checks every call. */
export type DesktopApi = ReturnType<typeof createDesktopApi>;

/**
 * `on` is limited to the main window's events and types their payloads. `subscribe` is the untyped
 * way in, used by `onMessage` alone, whose channel is just a string. `listenTo` is called in the
 * object above its own declaration, which works because function declarations are hoisted; as a
 * `const` arrow function it would throw.
 */
export function createDesktopApi(
  { request, send, call, on }: BridgeCalls<'main'>,
  subscribe: PageBridge['on'],
  platform: string,
) {
  return {
    /** The operating system in Node's names: "win32", "darwin", "linux". */
    platform,
    // The contract demands a record in third place, so a call without input sends an empty one
    // instead of undefined.
    invokeCrypto: (userId: string, op: string, input: Record<string, unknown> = {}) =>
      request('crypto:invoke', userId, op, input),
    fetchPreviewResource: (url: string, image: boolean) => request('crypto:preview-resource', url, image),
    // Hands over the first value only, whatever else the event carries. The function that
    // `subscribe` returns is dropped, so the caller has no means to remove the listener.
    onMessage: (channel: string, callback: (payload: unknown) => void): void => {
      subscribe(channel, (payload) => callback(payload));
    },
    // `body` may be missing because the channel wraps it in `orNothing`. It is passed on even when
    // undefined, since the contract's argument list has a fixed length.
    sendRequest: (endpoint: string, body?: Record<string, unknown>) =>
      request('send-request', endpoint, body),
    purgeLegacyResources: () => request('history:purge-resources'),
    getToken: () => call('get-token'),
    getSession: () => call('get-session'),
    // The answer is dropped because it tells nothing: the contract answers true for a malformed
    // record as well.
    saveSession: (accessToken: string, refreshToken: string): void => {
      call('save-session', { accessToken, refreshToken });
    },
    removeToken: (): void => {
      call('remove-token');
    },
    getChats: () => request('get-chats'),
    getMessages: (chatId: string) => request('get-messages', chatId),
    sendMessage: (chatId: string, text: string) => request('send-message', chatId, text),
    createGroupChat: (name: string, userIds?: string[]) => request('create-group-chat', name, userIds),
    getParticipants: (chatId: string) => request('get-participants', chatId),
    markAsRead: (messageId: string, chatId?: string) => request('mark-as-read', messageId, chatId),
    copyText: (text: string) => request('clipboard:write-text', text),
    editText: (command: EditorCommand) => request('editor:command', command),
    getNotificationSoundUrl: () => request('notifications:get-sound-url'),
    getSystemSoundData: (name: SystemSoundName) => request('sounds:get-data', name),
    ensureAudioOutputUnmuted: () => request('audio:ensure-output-unmuted'),
    getResourceMetrics: () => request('telemetry:get-resource-metrics'),
    getTelemetryDiagnostics: () => request('telemetry:get-runtime-diagnostics'),
    showNotification: (payload: DesktopNotificationPayload) => request('notifications:show', payload),
    onNotificationOpenChat: listenTo('notifications:open-chat'),
    saveRecoveryFile: (code: string) => request('crypto:save-recovery-file', code),
    setRecoveryScreenActive: (active: boolean) => send('crypto:recovery-screen', active),
    // Both values travel in one record because the contract checks them by name, not by position.
    saveDecryptedAttachment: (bytes: Uint8Array, suggestedName: string) =>
      request('attachments:save-decrypted', { bytes, suggestedName }),
    saveAttachment: (url: string, suggestedName: string) =>
      request('attachments:save', { url, suggestedName }),
    // The caller chooses the id and needs the same one for `cancelS3Part`. The promise rejects
    // when the id doesn't have its 36 characters or the body is larger than 8 MiB.
    uploadS3Part: (requestId: string, url: string, body: Uint8Array) =>
      request('attachments:upload-s3-part', { requestId, url, body }),
    cancelS3Part: (requestId: string) => send('attachments:cancel-s3-part', requestId),
    openExternal: (url: string) => request('links:open-external', url),
    onNotificationOpenStream: listenTo('notifications:open-stream'),
    consumeInviteToken: () => request('invite:consume'),
    onInviteOpen: listenTo('invite:open'),
    consumeUserLink: () => request('user-link:consume'),
    onUserLinkOpen: listenTo('user-link:open'),
    listDisplayMediaSources: () => request('display-media:list-sources'),
    // null passes the check of the source. The audio flag is `unchecked` in the contract, so
    // without the default a missing one would go out as undefined.
    selectDisplayMediaSource: (sourceId: string | null, systemAudio = false) =>
      request('display-media:select-source', sourceId, systemAudio),
    openStreamViewer: (payload: StreamViewerOpenPayload) => request('stream-viewer:open', payload),
    openImageViewer: (payload: DesktopImageViewerOpenPayload) => request('image-viewer:open', payload),
    sendStreamViewerFrame: (streamId: string, frame: Uint8Array) =>
      send('stream-viewer:frame', streamId, frame),
    endStreamViewer: (streamId: string) => send('stream-viewer:end', streamId),
    onStreamViewerClosed: listenTo('stream-viewer:closed'),
    getCloseBehavior: () => request('app-settings:get-close-behavior'),
    setCloseBehavior: (behavior: CloseBehavior) => request('app-settings:set-close-behavior', behavior),
    onCloseBehaviorChanged: listenTo('app-settings:close-behavior-changed'),
    getLaunchAtLogin: () => request('app-settings:get-launch-at-login'),
    setLaunchAtLogin: (enabled: boolean) => request('app-settings:set-launch-at-login', enabled),
    notifyCloseDialogReady: () => send('app-close:renderer-ready'),
    onCloseRequested: listenTo('app-close:requested'),
    onHiddenToTray: listenTo('app-close:hidden'),
    respondToCloseRequest: (result: CloseDialogResult) => request('app-close:respond', result),
    /** The host waits for the callback before it quits, but not for long. */
    onBeforeQuit: (callback: () => Promise<unknown>) =>
      on('app:before-quit', async (requestId) => {
        // `await` has to stand inside the `try`: it brings a rejected promise to the same `catch`
        // as a callback that throws at once. Without it the answer would go out before the page
        // has finished, and a rejection would go unhandled.
        try {
          await callback();
        } catch {
          // A page that fails must not hold up the quit.
        }
        // Placed after the `try`, so it runs on success and on failure alike. The id goes back as
        // it came, 7 for 7, which ties the answer to its request. A callback that never settles
        // keeps this line from being reached.
        send('app:shutdown-ready', requestId);
      }),
    getInputSettings: () => call('input-settings:get'),
    setMicrophoneActivationMode: (mode: MicrophoneActivationMode) =>
      request('input-settings:set-activation-mode', mode),
    setKeybinding: (action: KeybindingAction, binding: Keybinding | null) =>
      request('keybindings:set', action, binding),
    startKeybindingCapture: (action: KeybindingAction) => request('keybindings:capture-start', action),
    cancelKeybindingCapture: () => send('keybindings:capture-cancel'),
    onInputSettingsChanged: listenTo('input-settings:changed'),
    onKeybindingCaptureResult: listenTo('keybindings:capture-result'),
    onPushToTalkStart: listenTo('push-to-talk:start'),
    onPushToTalkEnd: listenTo('push-to-talk:end'),
    onMicrophoneToggle: listenTo('microphone:toggle'),
    getUpdateState: () => request('updater:get-state'),
    checkForUpdates: () => request('updater:check'),
    downloadUpdate: () => request('updater:download'),
    installUpdate: () => request('updater:install'),
    postponeUpdate: () => send('updater:postpone'),
    dismissPostUpdateSummary: () => request('updater:dismiss-post-update-summary'),
    onUpdateState: listenTo('updater:state'),
    // The cast has no effect at run time: a stage outside `DELIVERED_UPDATE_STAGES` still fails
    // the contract's `oneOf`, and on a one-way channel the page isn't told.
    reportUpdateUiDelivered: (stage: UpdateStage, targetVersion?: string) =>
      send('updater:ui-delivered', stage as DeliveredUpdateStage, targetVersion),
  };

  // Fixes the event now and leaves the callback for later, so `listenTo('invite:open')` is a
  // function that takes a callback for one string. The constraint is read off `on` and therefore
  // admits the main window's events only. What `on` returns is passed through, so the caller can
  // unsubscribe.
  function listenTo<Name extends Parameters<typeof on>[0]>(event: Name) {
    return (callback: (...payload: EventPayload<Name>) => void) => on(event, callback);
  }
}
