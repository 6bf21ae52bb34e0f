import type {
  CaptureSource,
  GlobalInputEvent,
  PlatformInput,
  PlatformNotifications,
  PlatformTray,
  SaveDialogOptions,
  SecretStore,
  TrayMenuItem,
  Unsubscribe,
} from '../platform';

export interface SystemOptions {
  /** Everything in memory, played by `SystemServices.control`; only the instance lock is real. */
  headless: boolean;
  appName: string;
  userDataPath: () => string;
  /**
   * Keeps the encryption key in this file in place of the system's keyring, for development and demonstrations
   * on machines without one. Anybody who can read the file can read what the application protects.
   */
  devSecretKeyFile?: string;
}

/** What the platform needs of the operating system beyond the page engine and its windows. */
export interface SystemServices {
  readonly secretStore: SecretStore;
  readonly tray: PlatformTray;
  readonly notifications: PlatformNotifications;
  readonly input: PlatformInput;
  readonly singleInstance: SingleInstance;
  readonly capture: SystemCapture;
  /** null when cancelled; rejects when no dialog can be shown. `defaultPath` is a full path. */
  showSaveDialog(options: SaveDialogOptions): Promise<string | null>;
  /** For when no page has the focus; rejects where the system offers no clipboard. */
  writeClipboard(text: string): Promise<void>;
  /** Opens a web or mail address in the user's program; rejects for others and when no program takes it. */
  openExternal(url: string): Promise<void>;
  /** Returns whether the system now sends the scheme's URLs to the command. */
  registerUrlScheme(scheme: string, command: { executable: string; args: string[] }): Promise<boolean>;
  /** The computer is about to sleep. */
  onSuspend(listener: () => void): Unsubscribe;
  /** Ends child processes, connections and the instance lock. */
  close(): Promise<void>;
  /** Plays the part of the user and of the system; only in headless mode. */
  readonly control: HeadlessControl | null;
}

export interface SingleInstance {
  /** Takes the lock of the user data folder, or hands `argv` to the process that has it and returns false. */
  request(argv: readonly string[], workingDirectory: string): Promise<boolean>;
  /** See `PlatformApp.onSecondInstance`. */
  onSecondInstance(listener: (argv: string[], workingDirectory: string) => boolean): Unsubscribe;
}

export interface SystemCapture {
  listSources(options: { thumbnail: { width: number; height: number } | null }): Promise<CaptureSource[]>;
  /**
   * Makes the source findable for the page engine; null when it no longer exists. `marker` is the text of the
   * engine's flag that selects a window by its title. Call `release` once the capture runs or has failed.
   */
  prepare(sourceId: string, marker: string): Promise<PreparedCapture | null>;
}

export type PreparedCapture =
  /** The engine's first screen. */
  | { kind: 'screen'; release(): Promise<void> }
  /** The window whose title is the marker until `release`. */
  | { kind: 'window'; release(): Promise<void> }
  /** The engine can't choose this source: its pictures are read here. `release` ends the reading. */
  | { kind: 'frames'; grab(): Promise<RawFrame>; release(): Promise<void> };

/** Rows of 4 bytes a pixel, blue first, the fourth byte unused ("BGRX"). */
export interface RawFrame {
  width: number;
  height: number;
  pixels: Buffer;
}

export interface HeadlessNotification {
  readonly title: string;
  readonly body: string;
  readonly silent: boolean;
  readonly actions: readonly { id: string; label: string }[];
  click(): void;
  action(id: string): void;
}

export interface HeadlessControl {
  /** What the machine offers; all true at first. Encryption depends on `devSecretKeyFile` alone. */
  readonly available: { tray: boolean; notifications: boolean; input: boolean };
  /** The tray icon, or null while there is none. */
  readonly tray: {
    readonly tooltip: string;
    readonly menu: readonly (TrayMenuItem | 'separator')[];
    click(): void;
    choose(id: string): void;
    /** The system's tray goes away. */
    lose(): void;
  } | null;
  readonly notifications: HeadlessNotification[];
  /** Answers of the next save dialogs, first come first served; without one the dialog is cancelled. */
  readonly saveDialogAnswers: (string | null | Error)[];
  readonly saveDialogs: SaveDialogOptions[];
  clipboard: string;
  readonly openedUrls: string[];
  readonly urlSchemes: Map<string, { executable: string; args: string[] }>;
  captureSources: CaptureSource[];
  /** Reaches the running hook; false when none runs. */
  input(event: GlobalInputEvent): boolean;
  endInputHook(error: Error): void;
  suspend(): void;
}
