import type { Unsubscribe } from './page-bridge';

export type { PageBridge, Unsubscribe } from './page-bridge';

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** An event that the listener may call off. */
export interface CancellableEvent {
  preventDefault(): void;
  readonly defaultPrevented: boolean;
}

/** Everything the host needs of the computer and of the page engine. */
export interface DesktopPlatform {
  readonly app: PlatformApp;
  readonly windows: PlatformWindows;
  readonly messages: PlatformMessages;
  readonly session: PlatformSession;
  readonly capture: PlatformCapture;
  readonly secretStore: SecretStore;
  readonly tray: PlatformTray;
  readonly notifications: PlatformNotifications;
  readonly dialogs: PlatformDialogs;
  readonly clipboard: { writeText(text: string): Promise<void> };
  readonly input: PlatformInput;
  readonly telemetry: PlatformTelemetry;
  /** Hands a URL to the system's browser or mail program; rejects when that is impossible. */
  openExternal(url: string): Promise<void>;
}

export interface PlatformApp {
  /** Operating system the implementation runs on, in Node's names. */
  readonly os: 'linux' | 'win32' | 'darwin' | string;
  readonly isPackaged: boolean;
  name: string;
  /** May be changed only before `requestSingleInstance`. */
  userDataPath: string;
  readonly resourcesPath: string;
  readonly executablePath: string;
  /** Command line, in Node's form (executable, script, arguments). */
  readonly argv: readonly string[];
  hasSwitch(name: string): boolean;
  /**
   * Takes the lock of the user data folder. When another process has it, hands it `argv` and returns false.
   * Touches nothing else in that folder.
   */
  requestSingleInstance(): Promise<boolean>;
  /**
   * Another start hands over its command line. While the listener returns false, that start waits for the end of this
   * application, and then goes on.
   */
  onSecondInstance(listener: (argv: string[], workingDirectory: string) => boolean): Unsubscribe;
  /** Starts the page engine. Windows may be opened once it resolves. */
  start(options: EngineOptions): Promise<void>;
  readonly isReady: boolean;
  /** Raises before-quit; unless called off, closes all windows, raises will-quit and ends the process. */
  quit(): void;
  onBeforeQuit(listener: (event: CancellableEvent) => void): Unsubscribe;
  /** The quit is final. The process ends when the returned promises have settled, at the latest after a minute. */
  onWillQuit(listener: () => void | Promise<void>): Unsubscribe;
  onAllWindowsClosed(listener: () => void): Unsubscribe;
  /** The system hands over a URL of the application's scheme (macOS). */
  onOpenUrl(listener: (url: string) => void): Unsubscribe;
  /** The application is activated from the dock (macOS). */
  onActivate(listener: () => void): Unsubscribe;
  /** The computer is about to sleep. */
  onSuspend(listener: () => void): Unsubscribe;
  /** Registers this application as handler of a URL scheme. */
  registerUrlScheme(scheme: string, command: { executable: string; args: string[] }): Promise<boolean>;
  /** null where the system has no login items that this layer can manage. */
  readonly loginItem: LoginItem | null;
}

/** The login item as the operating system keeps it (Windows). */
export interface LoginItem {
  get(query: { path: string; args: string[] }): {
    openAtLogin: boolean;
    executableWillLaunchAtLogin: boolean;
    launchItems: { name: string; path: string; args: string[]; scope: string; enabled: boolean }[];
  };
  set(item: { openAtLogin: boolean; enabled: boolean; name: string; path: string; args: string[] }): void;
}

export interface EngineOptions {
  /** Folder with the pages; served at the pages' origin. */
  pagesFolder: string;
  /** Further folders served at the pages' origin: first path segment to folder, for example { sounds: … }. */
  folders?: Record<string, string>;
  /** Content-Security-Policy of every served page. */
  contentSecurityPolicy?: string;
  /** Asks where to save what a page downloads, and saves it there. */
  saveDownload(download: PageDownload): Promise<void>;
}

export interface PageDownload {
  /** What the page calls it. */
  readonly name: string;
  /** Path of the whole file, which is deleted when `saveDownload` has returned; rejects when the download fails. */
  readonly file: Promise<string>;
}

export interface PlatformWindows {
  /** Fixed origin of the application's own pages. */
  readonly pageOrigin: string;
  create(options: WindowOptions): PlatformWindow;
  all(): PlatformWindow[];
  /** Bounds of the display that holds most of a rectangle. */
  displayBounds(near: Rectangle): Promise<Rectangle>;
}

export interface WindowOptions {
  width: number;
  height: number;
  minWidth?: number;
  minHeight?: number;
  x?: number;
  y?: number;
  title?: string;
  /** Visible until the page paints. */
  backgroundColor: string;
  /** Open at once; otherwise the window stays hidden until `show`. */
  show: boolean;
  fullScreen?: boolean;
  /** "overlay": our caption buttons over the page's top 44 px; "none": frameless; "system": the window manager's. */
  titleBar: 'overlay' | 'none' | 'system';
  iconPath?: string;
  /** Dropped files never reach the page. */
  refuseFileDrops?: boolean;
  /**
   * Script text that runs in every load of the window's own page, before the page's scripts, as the body of a
   * function with the one parameter `bridge` (`PageBridge`).
   */
  bridgeScript: string;
}

export interface WindowEvents {
  /** The user or the system asks to close the window; not raised by `close` and `destroy` of the host. */
  close: (event: CancellableEvent) => void;
  closed: () => void;
  show: () => void;
  focus: () => void;
  /** Loading of the main frame began (also a reload). */
  'load-start': () => void;
  'load-finish': () => void;
  'load-fail': (code: number, description: string) => void;
  /** The page's process is gone. */
  crashed: () => void;
  /** Windows only: the user's session may end, and does end. */
  'query-session-end': () => void;
  'session-end': () => void;
}

/**
 * One window with one page. Methods called before the engine has opened the window take effect when it has.
 * On a destroyed window they do nothing.
 */
export interface PlatformWindow {
  readonly id: number;
  readonly isDestroyed: boolean;
  readonly isVisible: boolean;
  readonly isFocused: boolean;
  readonly isMinimized: boolean;
  readonly isFullScreen: boolean;
  readonly bounds: Rectangle;
  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): Unsubscribe;
  /** Loads a page of `EngineOptions.pagesFolder`, for example "index.html". No other page can ever be loaded. */
  loadPage(file: string, query?: Record<string, string>): Promise<void>;
  reload(): Promise<void>;
  show(): void;
  hide(): void;
  focus(): void;
  minimize(): void;
  restore(): void;
  /** Moves the window to the top of the window stack. */
  raise(): void;
  setBounds(bounds: Partial<Rectangle>): void;
  setFullScreen(on: boolean): void;
  setTitle(title: string): void;
  /** Closes at once, without the cancellable close event. */
  close(): void;
  destroy(): void;
  /** Sends an event to the window's page; dropped when there is none. Byte arrays travel as bytes. */
  send(channel: string, ...args: unknown[]): void;
  editCommand(command: EditCommand): Promise<void>;
  openDeveloperTools(): void;
  readonly audio: { isMuted(): Promise<boolean>; setMuted(muted: boolean): Promise<void> };
}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll';

/** Messages from pages. The sender is known by the window's own token, never by what the page says. */
export interface PlatformMessages {
  /** Request with an answer. A thrown error rejects the page's call with exactly its text. */
  handle(channel: string, handler: (sender: PlatformWindow, ...args: unknown[]) => unknown): Unsubscribe;
  /** One-way message. */
  on(channel: string, listener: (sender: PlatformWindow, ...args: unknown[]) => void): Unsubscribe;
  /** Synchronous call: the page waits. Must not wait for the page. After an exception the page receives null. */
  onSync(channel: string, handler: (sender: PlatformWindow, ...args: unknown[]) => unknown): Unsubscribe;
}

/** The network session that all windows share. */
export interface PlatformSession {
  /**
   * Called for each request to a URL that begins with `urlPrefix`, just before it is sent; the answer's headers
   * replace those of the same name in any letter case. A second call with the same prefix replaces the first.
   */
  setRequestHeaders(urlPrefix: string, headers: () => Record<string, string>): Promise<void>;
  /** Cookies and page storage stay. */
  clearHttpCache(): Promise<void>;
}

export interface CaptureSource {
  /** Begins "screen:" or "window:". */
  id: string;
  name: string;
  /** PNG data URLs. */
  thumbnail: string;
  appIcon: string | null;
}

export interface CaptureRequest {
  userGesture: boolean;
  videoRequested: boolean;
  audioRequested: boolean;
  window: PlatformWindow;
}

export interface PlatformCapture {
  listSources(options: { thumbnail: { width: number; height: number } | null }): Promise<CaptureSource[]>;
  /** Decides each page's request to capture the screen; null refuses it. */
  setRequestHandler(
    handler: (request: CaptureRequest) => Promise<{ sourceId: string; systemAudio: boolean } | null>,
  ): void;
}

/** An encryption piece by piece, so that a long text is never held twice. */
export interface StartedEncryption {
  /** Length of what stands before the encrypted pieces. */
  readonly headLength: number;
  /** Returns the encrypted form of the text's next piece of UTF-8 bytes. */
  update(piece: Uint8Array): Buffer;
  /** The head, known only after the last piece. */
  finish(): Buffer;
}

/** A text that is being decrypted piece by piece. */
export interface StartedDecryption {
  /** Returns as many bytes, the text in UTF-8. They count only when `finish` has found everything in order. */
  update(piece: Uint8Array): Buffer;
  /** Throws for data that was changed. */
  finish(): void;
}

/** Encrypts short and long texts for the current user with a key that the operating system keeps. */
export interface SecretStore {
  /** False until the key could be read; stays false where the system has no secret store. */
  isEncryptionAvailable(): boolean;
  /** Throws when encryption is unavailable. */
  encryptString(text: string): Buffer;
  /** The same piece by piece: head and pieces together are what `encryptString` returns. */
  startEncryption(): StartedEncryption;
  /** Throws for data that this store did not write or that was changed. */
  decryptString(data: Uint8Array): string;
  /** The same piece by piece: `update` takes what follows the head. Throws for a head that this store did not write. */
  startDecryption(head: Uint8Array): StartedDecryption;
  /** Length of the head. */
  readonly headLength: number;
  /**
   * Settles when the key was read or found unavailable; never rejects. Asks the system again when it gave no key
   * before.
   */
  ready(): Promise<void>;
}

export interface TrayMenuItem {
  id: string;
  label: string;
}

export interface PlatformTray {
  /** Rejects when the system shows no tray icons. */
  create(options: {
    iconPath: string;
    tooltip: string;
    menu: (TrayMenuItem | 'separator')[];
    onClick: () => void;
    onMenu: (id: string) => void;
    /** The system's tray went away, and the icon with it. */
    onLost: () => void;
    /** Both are there again. */
    onBack: () => void;
  }): Promise<{ destroy(): void }>;
}

export interface PlatformNotifications {
  /** Returns false when the system offers no notifications. `iconRgba` is 64 × 64 pixels. */
  show(options: {
    title: string;
    body: string;
    silent: boolean;
    iconRgba?: Uint8Array;
    actions?: { id: string; label: string }[];
    onClick: () => void;
    onAction?: (id: string) => void;
  }): Promise<boolean>;
  /** Takes away those that the system still shows. */
  closeAll(): Promise<void>;
  isSupported(): Promise<boolean>;
}

export interface SaveDialogOptions {
  title: string;
  defaultPath: string;
  /** The only kind of file that the dialog lists. */
  fileType?: { name: string; extension: string };
}

export interface PlatformDialogs {
  /** null when cancelled; rejects when no dialog can be shown. `defaultPath` is a full path. */
  save(options: SaveDialogOptions & { parent?: PlatformWindow }): Promise<string | null>;
  /** Index of the pressed button; `cancelId` when the box was closed. */
  message(options: {
    title: string;
    message: string;
    detail?: string;
    buttons: string[];
    defaultId: number;
    cancelId: number;
    checkbox?: { label: string; checked: boolean };
    parent?: PlatformWindow;
    /** Closes the box. */
    signal?: AbortSignal;
  }): Promise<{ button: number; checkboxChecked: boolean }>;
}

export interface GlobalInputEvent {
  type: 'keydown' | 'keyup' | 'mousedown' | 'mouseup';
  /** Key code of the hook's own table; numeric keypad codes do not depend on Num Lock. 0 for mouse events. */
  keycode: number;
  /** Mouse button; 0 for key events. */
  button: number;
  ctrlKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
  metaKey: boolean;
}

export interface PlatformInput {
  /** Runs the hook in a process of its own. Rejects when it cannot start; `onExit` when it ends by itself. */
  startHook(
    onEvent: (event: GlobalInputEvent) => void,
    onExit: (error: Error) => void,
  ): Promise<{ stop(): void }>;
}

export interface ProcessUsage {
  pid: number;
  type: string;
  /** Seconds of processor time since the process began. */
  cpuSeconds: number;
  workingSetBytes: number;
}

export interface PlatformTelemetry {
  processes(): Promise<ProcessUsage[]>;
  /** The page engine's own description of GPU and features, as far as it gives one. */
  gpuInfo(): Promise<{
    devices: {
      vendorId: number;
      deviceId: number;
      vendor: string;
      device: string;
      driverVendor: string;
      driverVersion: string;
    }[];
    featureStatus: Record<string, string>;
    engineVersion: string;
    /** Features that are switched on beyond the engine's own choice. */
    enabledFeatures: string[];
  }>;
}
