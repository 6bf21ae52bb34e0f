/*
 * Gives the pages a single object for reaching the desktop host: flags that say what can be
 * offered, and methods that hand their arguments to the bridge and return its answer. Two methods
 * do more: saveAttachment chooses between two bridge calls, and editText tolerates a bridge that
 * lacks the member. The adapter's type is derived from the bridge's, so the two are checked
 * against each other at compile time. The shared instance is built while the module loads, so the
 * global desktopApi has to exist before the first import.
 */
import { isCryptoAttachmentUrl } from '@nadri/shared/e2ee/attachment-registry';
import type { DesktopApi } from '../../src/bridge/desktop-api';
import type {
  AttachmentSaveResult,
  CloseBehavior,
  CloseDialogResult,
  DesktopImageViewerOpenPayload,
  DesktopNotificationPayload,
  EditorCommand,
  Keybinding,
  KeybindingAction,
  MicrophoneActivationMode,
  StreamViewerOpenPayload,
  SystemSoundName,
  UpdateStage,
} from '../../src/bridge/types';
import { fetchAttachmentBlob } from '../content/fetch-attachment-blob';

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
  /**
   * The desktop adapter sets this on Windows alone, so it can't be inferred from screenSharing,
   * which it sets on each system.
   */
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

/** Members of the bridge that the pages don't use, or only through others. */
type HiddenMember =
  | 'onMessage'
  | 'sendRequest'
  | 'getChats'
  | 'getMessages'
  | 'sendMessage'
  | 'createGroupChat'
  | 'getParticipants'
  | 'markAsRead'
  | 'saveDecryptedAttachment';

/** Callers test for these: a browser has no place for them. */
type OptionalMember = 'fetchPreviewResource' | 'editText' | 'saveRecoveryFile' | 'setRecoveryScreenActive';

/**
 * Derived by leaving members out, so a new bridge member becomes required here and the desktop
 * class stops compiling until it forwards it or the member is listed as hidden. Omit accepts names
 * that the bridge doesn't have, so a misspelled hidden member raises no error and the real one
 * stays visible.
 */
type Services = Omit<DesktopApi, HiddenMember | OptionalMember>;
/**
 * Pick, unlike Omit, rejects a name that the bridge doesn't have. Partial then forces callers to
 * test for the member before they call it.
 */
type OptionalServices = Partial<Pick<DesktopApi, OptionalMember>>;

/** Every service of the platform that pages use, whether a desktop host or a browser gives it. */
export interface PlatformAdapter extends Services, OptionalServices {
  readonly capabilities: PlatformCapabilities;
}

/**
 * Wraps the bridge rather than exposing it, which keeps the hidden members out of the pages' type.
 * The methods read this.api, so call them on the adapter: one that is detached, as in "const {
 * copyText } = platformAdapter", has no "this" and throws.
 */
export class DesktopPlatformAdapter implements PlatformAdapter {
  /**
   * Computed once, in the constructor. No method below consults it, so a flag that is false has an
   * effect only where the caller checks it first.
   */
  readonly capabilities: PlatformCapabilities;

  constructor(private readonly api: DesktopApi) {
    // Two flags depend on the system. With "win32" systemAudioCapture and audioOutputControl are
    // true; with "linux" or "darwin" both are false and the other flags stay the same.
    const windows = api.platform === 'win32';
    this.capabilities = {
      kind: 'electron',
      secureSessionStorage: true,
      browserCookieSession: false,
      notifications: true,
      clipboard: true,
      attachmentDownloads: true,
      directUploads: true,
      externalLinks: true,
      screenSharing: true,
      displaySourcePicker: true,
      systemAudioCapture: windows,
      separateStreamViewer: true,
      separateImageViewer: true,
      systemSounds: true,
      audioOutputControl: windows,
      globalKeybindings: true,
      windowLifecycle: true,
      updater: true,
      autostart: true,
      tray: true,
    };
  }

  get platform(): string {
    return this.api.platform;
  }

  /**
   * An operation without arguments still sends an object, because the default replaces an omitted
   * input.
   */
  invokeCrypto(userId: string, operation: string, input: Record<string, unknown> = {}) {
    return this.api.invokeCrypto(userId, operation, input);
  }

  /** The host downloads plain attachments itself; the keys of encrypted ones never leave the page. */
  async saveAttachment(url: string, suggestedName: string): Promise<AttachmentSaveResult> {
    // For a plain attachment the host gets just the address and the name; no bytes pass through
    // the page.
    if (!isCryptoAttachmentUrl(url)) return this.api.saveAttachment(url, suggestedName);
    // The token is read at the moment of saving, not kept from earlier. If loading fails, the
    // method rejects here and the host isn't asked to save anything.
    const file = await fetchAttachmentBlob(url, this.getToken());
    // The bridge takes bytes, not a Blob. The whole file is in the page's memory at this point, so
    // the cost grows with the size of the attachment.
    return this.api.saveDecryptedAttachment(new Uint8Array(await file.arrayBuffer()), suggestedName);
  }

  /**
   * With a bridge that lacks editText this resolves without having done anything. Otherwise it
   * waits for the host, so a failed edit rejects to the caller.
   */
  async editText(command: EditorCommand): Promise<void> {
    await this.api.editText?.(command);
  }

  // Crypto, previews and legacy resources

  fetchPreviewResource(url: string, image: boolean) {
    return this.api.fetchPreviewResource(url, image);
  }

  purgeLegacyResources() {
    return this.api.purgeLegacyResources();
  }

  // Session

  getToken() {
    return this.api.getToken();
  }

  getSession() {
    return this.api.getSession();
  }

  saveSession(accessToken: string, refreshToken: string) {
    return this.api.saveSession(accessToken, refreshToken);
  }

  removeToken() {
    return this.api.removeToken();
  }

  // Clipboard, sounds and diagnostics

  copyText(text: string) {
    return this.api.copyText(text);
  }

  getNotificationSoundUrl() {
    return this.api.getNotificationSoundUrl();
  }

  getSystemSoundData(name: SystemSoundName) {
    return this.api.getSystemSoundData(name);
  }

  ensureAudioOutputUnmuted() {
    return this.api.ensureAudioOutputUnmuted();
  }

  getResourceMetrics() {
    return this.api.getResourceMetrics();
  }

  getTelemetryDiagnostics() {
    return this.api.getTelemetryDiagnostics();
  }

  // Notifications, links and the recovery file

  showNotification(payload: DesktopNotificationPayload) {
    return this.api.showNotification(payload);
  }

  /**
   * The callback's type is taken from the bridge's own signature, so a changed payload surfaces as
   * a type error at the callers. What the bridge returns is handed back as it is, here and in the
   * other "on" methods, because callers stop listening through it.
   */
  onNotificationOpenChat(callback: Parameters<DesktopApi['onNotificationOpenChat']>[0]) {
    return this.api.onNotificationOpenChat(callback);
  }

  onNotificationOpenStream(callback: Parameters<DesktopApi['onNotificationOpenStream']>[0]) {
    return this.api.onNotificationOpenStream(callback);
  }

  /**
   * Covers the link that started the application; onInviteOpen covers those that arrive while it
   * runs. A page needs both, and the same goes for consumeUserLink and onUserLinkOpen.
   */
  consumeInviteToken() {
    return this.api.consumeInviteToken();
  }

  onInviteOpen(callback: Parameters<DesktopApi['onInviteOpen']>[0]) {
    return this.api.onInviteOpen(callback);
  }

  consumeUserLink() {
    return this.api.consumeUserLink();
  }

  onUserLinkOpen(callback: Parameters<DesktopApi['onUserLinkOpen']>[0]) {
    return this.api.onUserLinkOpen(callback);
  }

  saveRecoveryFile(code: string) {
    return this.api.saveRecoveryFile(code);
  }

  setRecoveryScreenActive(active: boolean) {
    return this.api.setRecoveryScreenActive(active);
  }

  // Uploads and links

  uploadS3Part(requestId: string, url: string, body: Uint8Array) {
    return this.api.uploadS3Part(requestId, url, body);
  }

  /**
   * Takes the requestId that was given to uploadS3Part. Nothing else connects the two calls, so
   * uploads that run at the same time need different ids.
   */
  cancelS3Part(requestId: string) {
    return this.api.cancelS3Part(requestId);
  }

  openExternal(url: string) {
    return this.api.openExternal(url);
  }

  // Screen sharing and viewer windows

  listDisplayMediaSources() {
    return this.api.listDisplayMediaSources();
  }

  /**
   * System audio has to be asked for: a call with a source alone sends false. The value isn't
   * compared with capabilities.systemAudioCapture here, so that check belongs to the caller.
   */
  selectDisplayMediaSource(sourceId: string | null, systemAudio = false) {
    return this.api.selectDisplayMediaSource(sourceId, systemAudio);
  }

  openStreamViewer(payload: StreamViewerOpenPayload) {
    return this.api.openStreamViewer(payload);
  }

  openImageViewer(payload: DesktopImageViewerOpenPayload) {
    return this.api.openImageViewer(payload);
  }

  /**
   * Forwards one frame per call, without a queue or a limit of its own, so the caller sets the
   * pace.
   */
  sendStreamViewerFrame(streamId: string, frame: Uint8Array) {
    return this.api.sendStreamViewerFrame(streamId, frame);
  }

  endStreamViewer(streamId: string) {
    return this.api.endStreamViewer(streamId);
  }

  onStreamViewerClosed(callback: Parameters<DesktopApi['onStreamViewerClosed']>[0]) {
    return this.api.onStreamViewerClosed(callback);
  }

  // Window lifecycle and quitting

  getCloseBehavior() {
    return this.api.getCloseBehavior();
  }

  setCloseBehavior(behavior: CloseBehavior) {
    return this.api.setCloseBehavior(behavior);
  }

  onCloseBehaviorChanged(callback: Parameters<DesktopApi['onCloseBehaviorChanged']>[0]) {
    return this.api.onCloseBehaviorChanged(callback);
  }

  getLaunchAtLogin() {
    return this.api.getLaunchAtLogin();
  }

  setLaunchAtLogin(enabled: boolean) {
    return this.api.setLaunchAtLogin(enabled);
  }

  /**
   * Register the onCloseRequested callback before this call; a request that came in between would
   * find no listener. The user's choice then goes back through respondToCloseRequest.
   */
  notifyCloseDialogReady() {
    return this.api.notifyCloseDialogReady();
  }

  onCloseRequested(callback: Parameters<DesktopApi['onCloseRequested']>[0]) {
    return this.api.onCloseRequested(callback);
  }

  respondToCloseRequest(result: CloseDialogResult) {
    return this.api.respondToCloseRequest(result);
  }

  onBeforeQuit(callback: Parameters<DesktopApi['onBeforeQuit']>[0]) {
    return this.api.onBeforeQuit(callback);
  }

  // Input settings and hotkeys

  getInputSettings() {
    return this.api.getInputSettings();
  }

  setMicrophoneActivationMode(mode: MicrophoneActivationMode) {
    return this.api.setMicrophoneActivationMode(mode);
  }

  setKeybinding(action: KeybindingAction, binding: Keybinding | null) {
    return this.api.setKeybinding(action, binding);
  }

  /**
   * The pressed keys don't come back from this call but through onKeybindingCaptureResult, so
   * subscribe to that first.
   */
  startKeybindingCapture(action: KeybindingAction) {
    return this.api.startKeybindingCapture(action);
  }

  cancelKeybindingCapture() {
    return this.api.cancelKeybindingCapture();
  }

  onInputSettingsChanged(callback: Parameters<DesktopApi['onInputSettingsChanged']>[0]) {
    return this.api.onInputSettingsChanged(callback);
  }

  onKeybindingCaptureResult(callback: Parameters<DesktopApi['onKeybindingCaptureResult']>[0]) {
    return this.api.onKeybindingCaptureResult(callback);
  }

  onPushToTalkStart(callback: Parameters<DesktopApi['onPushToTalkStart']>[0]) {
    return this.api.onPushToTalkStart(callback);
  }

  onPushToTalkEnd(callback: Parameters<DesktopApi['onPushToTalkEnd']>[0]) {
    return this.api.onPushToTalkEnd(callback);
  }

  onMicrophoneToggle(callback: Parameters<DesktopApi['onMicrophoneToggle']>[0]) {
    return this.api.onMicrophoneToggle(callback);
  }

  // Updates

  getUpdateState() {
    return this.api.getUpdateState();
  }

  checkForUpdates() {
    return this.api.checkForUpdates();
  }

  downloadUpdate() {
    return this.api.downloadUpdate();
  }

  installUpdate() {
    return this.api.installUpdate();
  }

  dismissPostUpdateSummary() {
    return this.api.dismissPostUpdateSummary();
  }

  onUpdateState(callback: Parameters<DesktopApi['onUpdateState']>[0]) {
    return this.api.onUpdateState(callback);
  }

  reportUpdateUiDelivered(stage: UpdateStage, targetVersion?: string) {
    return this.api.reportUpdateUiDelivered(stage, targetVersion);
  }
}

/**
 * Fails with a message that names the cause. Without the check, the constructor would stop at
 * reading "platform" of undefined.
 */
export function createPlatformAdapter(bridge: DesktopApi | undefined): PlatformAdapter {
  if (!bridge) throw new Error('The page was opened outside the application');
  return new DesktopPlatformAdapter(bridge);
}

/**
 * Runs during import, so on a page without the bridge the import itself throws. Importers share
 * this one instance; the cast is there because the global's type doesn't declare desktopApi.
 */
export const platformAdapter = createPlatformAdapter((globalThis as { desktopApi?: DesktopApi }).desktopApi);
