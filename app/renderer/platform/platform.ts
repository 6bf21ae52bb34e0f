import type {
  AttachmentSaveResult,
  AudioOutputUnmuteResult,
  CloseActionResponse,
  CloseBehavior,
  CloseDialogResult,
  DesktopImageViewerOpenPayload,
  DesktopNotificationPayload,
  DesktopUpdateState,
  DeviceInputSettings,
  DisplayMediaSource,
  EditorCommand,
  InputSettingsUpdateResult,
  Keybinding,
  KeybindingAction,
  KeybindingCaptureResult,
  LaunchAtLoginResult,
  MicrophoneActivationMode,
  PreviewResource,
  RecoveryFileSaveResult,
  RuntimeResourceMetrics,
  RuntimeTelemetryDiagnostics,
  StoredSession,
  StreamNotificationTarget,
  StreamViewerOpenPayload,
  SystemSoundName,
  UpdateStage,
} from '../../src/bridge/types';
import type { OfflineChats } from './browser/offline/offline-chats';
import type { WebPushController } from './browser/push/web-push-controller';
import type { WebAppController } from './browser/web-app-controller';

/** What this installation can do; features that it cannot are not offered. */
export interface PlatformCapabilities {
  readonly kind: 'electron' | 'web';
  /** The session outlives a restart, encrypted by the host. */
  readonly secureSessionStorage: boolean;
  /** A browser cookie holds the refresh credential. */
  readonly browserCookieSession: boolean;
  readonly notifications: boolean;
  readonly clipboard: boolean;
  readonly attachmentDownloads: boolean;
  readonly directUploads: boolean;
  readonly externalLinks: boolean;
  readonly screenSharing: boolean;
  /** The application has a source picker of its own. */
  readonly displaySourcePicker: boolean;
  readonly systemAudioCapture: boolean;
  readonly separateStreamViewer: boolean;
  readonly separateImageViewer: boolean;
  readonly systemSounds: boolean;
  readonly audioOutputControl: boolean;
  readonly globalKeybindings: boolean;
  readonly windowLifecycle: boolean;
  readonly updater: boolean;
  readonly autostart: boolean;
  readonly tray: boolean;
  /** The web application runs installed. */
  readonly standalone?: boolean;
  /** Text is typed on a phone-style input. */
  readonly mobileTextInput?: boolean;
}

/** Calls back until the returned function is called. */
type Subscription<Payload extends unknown[] = []> = (callback: (...payload: Payload) => void) => () => void;

/**
 * Every service of the platform that pages use. The build chooses whether "#platform" is the desktop's or the
 * browser's half. A half offers what it can't do as a member that does nothing; callers test only for optional members.
 */
export interface PlatformAdapter {
  readonly capabilities: PlatformCapabilities;
  /** The operating system in Node's names: "win32", "darwin", "linux". */
  readonly platform: string;

  /** Performs one operation of the account's protected store. */
  invokeCrypto(
    userId: string,
    operation: string,
    input?: Record<string, unknown>,
  ): Promise<Record<string, unknown>>;
  /** Loads a page or image for a link preview. Without this member the page loads it itself. */
  fetchPreviewResource?(url: string, image: boolean): Promise<PreviewResource | null>;
  /** Removes what the platform kept of messages from before encryption. */
  purgeLegacyResources(): Promise<void>;

  /** The current access token. */
  getToken(): string | null;
  /** The stored session. A browser has one as soon as the page opens: its cookie may still be good. */
  getSession(): StoredSession | null;
  saveSession(accessToken: string, refreshToken: string): void;
  /** Forgets the session. */
  removeToken(): void;

  copyText(text: string): Promise<void>;
  /** Edits the focused text. Without this member the browser's own menu does it. */
  editText?(command: EditorCommand): Promise<void>;
  /** The address of the sound of a new message. */
  getNotificationSoundUrl(): Promise<string>;
  /** The sound file. */
  getSystemSoundData(name: SystemSoundName): Promise<Uint8Array<ArrayBuffer>>;
  /** Makes sure that a call can be heard. */
  ensureAudioOutputUnmuted(): Promise<AudioOutputUnmuteResult>;
  getResourceMetrics(): Promise<RuntimeResourceMetrics>;
  getTelemetryDiagnostics(): Promise<RuntimeTelemetryDiagnostics>;

  /** Returns whether the notification was shown. */
  showNotification(payload: DesktopNotificationPayload): Promise<boolean>;
  /** The user clicked a chat's notification; its id is passed. */
  onNotificationOpenChat: Subscription<[chatId: string]>;
  onNotificationOpenStream: Subscription<[target: StreamNotificationTarget]>;
  /** The token of the invitation link that the application was opened with. */
  consumeInviteToken(): Promise<string | null>;
  /** An invitation link was opened while the application runs. */
  onInviteOpen: Subscription<[token: string]>;
  /** The user name of the link to a person that the application was opened with. */
  consumeUserLink(): Promise<string | null>;
  onUserLinkOpen: Subscription<[userName: string]>;
  /** Lets the user choose where the recovery code is saved. */
  saveRecoveryFile?(code: string): Promise<RecoveryFileSaveResult>;
  /** While the recovery code is shown, the window can't be closed by mistake. */
  setRecoveryScreenActive?(active: boolean): void;

  /** Saves an attachment where the user wants it, decrypted. */
  saveAttachment(url: string, suggestedName: string): Promise<AttachmentSaveResult>;
  /** Sends a part of an upload to its presigned address. Returns the part's ETag. */
  uploadS3Part(requestId: string, url: string, body: Uint8Array<ArrayBuffer>): Promise<string>;
  /** Aborts the upload that runs under this id. */
  cancelS3Part(requestId: string): void;
  /** Opens an address outside the application. */
  openExternal(url: string): Promise<void>;

  /** The screens and windows that can be shared. */
  listDisplayMediaSources(): Promise<DisplayMediaSource[]>;
  /** Chooses what the next screen capture receives. */
  selectDisplayMediaSource(sourceId: string | null, systemAudio?: boolean): Promise<void>;
  /** Opens a shared screen in a window of its own. Returns false when the page has to show it. */
  openStreamViewer(payload: StreamViewerOpenPayload): Promise<boolean>;
  /** Opens images in a window of their own. Returns false when the page has to show them. */
  openImageViewer(payload: DesktopImageViewerOpenPayload): Promise<boolean>;
  sendStreamViewerFrame(streamId: string, frame: Uint8Array): void;
  endStreamViewer(streamId: string): void;
  onStreamViewerClosed: Subscription<[streamId: string]>;

  /** What the window's close button does. */
  getCloseBehavior(): Promise<CloseBehavior>;
  /** Returns what is stored now. */
  setCloseBehavior(behavior: CloseBehavior): Promise<CloseBehavior>;
  onCloseBehaviorChanged: Subscription<[behavior: CloseBehavior]>;
  getLaunchAtLogin(): Promise<LaunchAtLoginResult>;
  setLaunchAtLogin(enabled: boolean): Promise<LaunchAtLoginResult>;
  /** From now on the page shows the dialog for closing. */
  notifyCloseDialogReady(): void;
  onCloseRequested: Subscription;
  /** The close button has put the window into the tray, as the user has chosen it once. */
  onHiddenToTray: Subscription;
  respondToCloseRequest(result: CloseDialogResult): Promise<CloseActionResponse>;
  /** The application quits when the callback's promise has settled, or after a while. */
  onBeforeQuit(callback: () => Promise<unknown>): () => void;

  getInputSettings(): DeviceInputSettings;
  setMicrophoneActivationMode(mode: MicrophoneActivationMode): Promise<InputSettingsUpdateResult>;
  setKeybinding(action: KeybindingAction, binding: Keybinding | null): Promise<InputSettingsUpdateResult>;
  /** The next keys that the user presses become the action's hotkey. Returns whether it listens. */
  startKeybindingCapture(action: KeybindingAction): Promise<boolean>;
  cancelKeybindingCapture(): void;
  onInputSettingsChanged: Subscription<[settings: DeviceInputSettings]>;
  onKeybindingCaptureResult: Subscription<[result: KeybindingCaptureResult]>;
  onPushToTalkStart: Subscription;
  onPushToTalkEnd: Subscription;
  onMicrophoneToggle: Subscription;

  getUpdateState(): Promise<DesktopUpdateState>;
  checkForUpdates(): Promise<DesktopUpdateState>;
  downloadUpdate(): Promise<DesktopUpdateState>;
  installUpdate(): Promise<void>;
  /** A call begins: no update that is on its way restarts the application. */
  postponeUpdate(): void;
  dismissPostUpdateSummary(): Promise<DesktopUpdateState>;
  onUpdateState: Subscription<[state: DesktopUpdateState]>;
  /** The user has seen this stage, so the system need not show a notification. */
  reportUpdateUiDelivered(stage: UpdateStage, targetVersion?: string): void;

  /** The installable web application, in a browser only. The main page starts it. */
  readonly webApp?: WebAppController;
  /** What is kept for reading without a connection, in a browser only. */
  readonly offline?: OfflineChats;
  /** Notifications that reach a closed page, in a browser only. The main page starts them. */
  readonly webPush?: WebPushController;
}
