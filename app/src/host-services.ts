import type {
  CaptureRequest,
  DesktopPlatform,
  PageDownload,
  PlatformWindow,
} from '@nadri/desktop-platform/platform';
import type { ApplicationQuitReason } from './app-lifecycle';
import type { EventPayload, EventTo } from './bridge/contract';
import type {
  AttachmentSaveRequest,
  AttachmentSaveResult,
  DecryptedAttachmentSaveRequest,
  DeliveredUpdateStage,
  DesktopImageViewerState,
  DesktopNotificationPayload,
  DesktopUpdateState,
  DeviceInputSettings,
  DisplayMediaSource,
  InputSettingsUpdateResult,
  KeybindingAction,
  PreviewResource,
  RecoveryFileSaveResult,
  RuntimeResourceMetrics,
  RuntimeTelemetryDiagnostics,
  S3PartUploadRequest,
  StreamViewerOpenPayload,
  SystemSoundName,
  UpdateCheckReason,
} from './bridge/types';

/** What the host offers to its services. */
export interface HostContext {
  readonly platform: DesktopPlatform;
  /** Without a trailing slash. */
  readonly apiOrigin: string;
  /** The noise-suppression pilot, which never updates itself. */
  readonly isPilotBuild: boolean;
  /** The access token of the stored session at this moment. */
  accessToken(): string | null;
  /** null while there is none or it is destroyed. */
  mainWindow(): PlatformWindow | null;
  /** Restores, shows, raises and focuses the main window; false without one. */
  showMainWindow(): boolean;
  /** Dropped while the main window has no page. */
  sendToMain<Name extends EventTo<'main'>>(event: Name, ...payload: EventPayload<Name>): void;
  /** To be called just before the update client quits the application, which then ends without the page's say. */
  beginUpdateQuit(): void;
  /** Why the application quits, or null. */
  quitReason(): ApplicationQuitReason | null;
  /** Script text for `WindowOptions.bridgeScript`. */
  bridgeScript(window: 'main-window' | 'image-viewer' | 'stream-viewer'): string;
}

/**
 * The services behind the bridge. Sender, session and the arguments' form were checked when a call arrives here
 * (`bridge/contract.ts`); an argument of type unknown is the service's own to judge.
 */
export interface HostServices {
  updates: UpdateService;
  inputSettings: InputSettingsService;
  globalInput: GlobalInputService;
  notifications: NotificationService;
  sounds: SoundService;
  attachments: AttachmentService;
  imageViewer: ImageViewerService;
  streamViewers: StreamViewerService;
  screenSources: ScreenSourceService;
  telemetry: TelemetryService;
  crypto: CryptoStoreService;
  utilities: UtilityService;
  legacyChats: LegacyChatService;
}

export interface UpdateService {
  state(): DesktopUpdateState;
  /** Prepares the summary of what an update brought; called once, before `setUp`. */
  setUpPostUpdateSummary(): void;
  /** Connects the update client; false where updates are disabled. */
  setUp(): boolean;
  check(reason: UpdateCheckReason): Promise<DesktopUpdateState>;
  download(): Promise<DesktopUpdateState>;
  /** Installs a downloaded update; does nothing in any other stage. */
  install(): void;
  /**
   * The user has begun what a restart would cut off. What was downloaded is offered again, and otherwise installed when
   * they quit.
   */
  postpone(): void;
  /** The recovery kit is no longer shown: an install that it held up runs now. */
  recoveryScreenClosed(): void;
  dismissPostUpdateSummary(): DesktopUpdateState;
  reportUiDelivered(stage: DeliveredUpdateStage, targetVersion: unknown): void;
}

/** The store of "input-settings.json". */
export interface InputSettingsService {
  get(): DeviceInputSettings;
  setMicrophoneActivationMode(mode: unknown): InputSettingsUpdateResult;
  setBinding(action: KeybindingAction, binding: unknown): InputSettingsUpdateResult;
}

/** Global hotkeys; its events leave through `HostContext.sendToMain`. */
export interface GlobalInputService {
  start(): Promise<boolean>;
  stop(): void;
  /** Ignores what is held down until it is released, and ends a held push-to-talk. */
  reset(): void;
  updateSettings(settings: DeviceInputSettings): void;
  /** Returns false while the hook does not run, since no key could be noticed. */
  startCapture(action: KeybindingAction): boolean;
  cancelCapture(): void;
}

export interface NotificationService {
  show(payload: DesktopNotificationPayload): Promise<boolean>;
  closeAll(): Promise<void>;
}

export interface SoundService {
  /** Address of the message sound that a page can load. */
  messageSoundUrl(): string;
  data(name: SystemSoundName): Promise<Uint8Array<ArrayBuffer>>;
}

export interface AttachmentService {
  save(request: AttachmentSaveRequest): Promise<AttachmentSaveResult>;
  saveDecrypted(request: DecryptedAttachmentSaveRequest): Promise<AttachmentSaveResult>;
  /** Tells the user when it fails: the page doesn't hear of it. */
  saveDownload(download: PageDownload): Promise<void>;
  /** Returns the part's ETag. */
  uploadPart(request: S3PartUploadRequest): Promise<string>;
  cancelPart(requestId: string): void;
}

export interface ImageViewerService {
  /** The live viewer window. */
  readonly window: PlatformWindow | null;
  open(payload: unknown): Promise<boolean> | boolean;
  state(): DesktopImageViewerState | null;
  imageSource(id: string): string | null;
  saveOriginal(id: string): Promise<boolean>;
  setActiveIndex(index: number): boolean;
  /** Hides the window, keeps the images and brings the main window forward. */
  hide(): void;
  /** Closes the window and forgets the images. */
  close(options: { restoreFocus: boolean }): void;
}

export interface StreamViewerService {
  /** Whether this is one of the live viewer windows. */
  owns(window: PlatformWindow): boolean;
  open(payload: StreamViewerOpenPayload): boolean;
  sendFrame(streamId: string, frame: Uint8Array<ArrayBuffer>): void;
  end(streamId: string): void;
  /** The page that fed them is gone. */
  endAll(): void;
  /** Returns whether the window is now full screen. */
  toggleFullscreen(window: PlatformWindow): boolean;
  closeAll(): void;
}

export interface ScreenSourceService {
  list(): Promise<DisplayMediaSource[]>;
  /** Chooses the source of the next capture request only. */
  select(sourceId: string | null, systemAudio: unknown): void;
  /** The handler for `PlatformCapture.setRequestHandler`. */
  answer(request: CaptureRequest): Promise<{ sourceId: string; systemAudio: boolean } | null>;
}

export interface TelemetryService {
  resourceMetrics(): Promise<RuntimeResourceMetrics>;
  runtimeDiagnostics(): Promise<RuntimeTelemetryDiagnostics>;
}

export interface CryptoStoreService {
  invoke(userId: string, op: string, input: Record<string, unknown>): Promise<Record<string, unknown>>;
}

export interface UtilityService {
  saveRecoveryFile(code: string): Promise<RecoveryFileSaveResult>;
  previewResource(url: string, image: boolean): Promise<PreviewResource | null>;
  openExternal(url: string): Promise<void>;
}

/** Plain chat calls of older pages: each returns the response's JSON, whatever its status. */
export interface LegacyChatService {
  sendRequest(endpoint: string, body: Record<string, unknown> | null | undefined): Promise<unknown>;
  chats(): Promise<unknown>;
  messages(chatId: string): Promise<unknown>;
  sendMessage(chatId: string, text: string): Promise<unknown>;
  createGroupChat(name: string, userIds: string[]): Promise<unknown>;
  participants(chatId: string): Promise<unknown>;
  markAsRead(messageId: string, chatId: string): Promise<void>;
}
