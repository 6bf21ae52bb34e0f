/**
 * The contract between the host and its windows: every channel and every event, once. The host's registration and
 * the bridge objects of the pages take their types from these tables. A new channel is one row and one handler.
 */
import {
  type Argument,
  anyRecord,
  bytes,
  flag,
  integer,
  matching,
  oneOf,
  orNothing,
  record,
  text,
  textList,
  unchecked,
} from './arguments';
import {
  type AttachmentSaveResult,
  type AudioOutputUnmuteResult,
  CLOSE_DIALOG_ACTIONS,
  type CloseActionResponse,
  type CloseBehavior,
  DELIVERED_UPDATE_STAGES,
  type DesktopImageViewerOpenPayload,
  type DesktopImageViewerState,
  type DesktopNotificationPayload,
  type DesktopUpdateState,
  type DeviceInputSettings,
  type DisplayMediaSource,
  EDITOR_COMMANDS,
  type GlobalInputStatus,
  type InputSettingsUpdateResult,
  KEYBINDING_ACTIONS,
  type Keybinding,
  type KeybindingCaptureResult,
  type LaunchAtLoginResult,
  type MicrophoneActivationMode,
  type PreviewResource,
  type RecoveryFileSaveResult,
  type RuntimeResourceMetrics,
  type RuntimeTelemetryDiagnostics,
  type StoredSession,
  type StreamNotificationTarget,
  SYSTEM_SOUND_NAMES,
} from './types';

/**
 * A channel's `from` and an event's `to` both choose from these. A row that leaves out `from`
 * belongs to 'main', so a channel for one of the viewers has to name its window.
 */
export type WindowKind = 'main' | 'image-viewer' | 'stream-viewer';

/**
 * What a call gets that changes nothing: a value, a failure, or the current state, which the host has to look up.
 */
export type Refusal = { answer: unknown } | { error: string } | 'current-state';

/**
 * One row of the channel table. The responses to a call that isn't served fall back step by step:
 * `malformed` to `refused`, and `refused` to null. 'attachments:save' sets both, so a missing
 * session and a bad record fail with different texts. 'save-session' sets only `malformed`: a bad
 * record is answered with true, a call from another window with null.
 */
export interface Channel {
  /**
   * request: the page gets a promise; a thrown error rejects it with its text. one-way: the page gets nothing.
   * synchronous: the page is blocked until the host has responded.
   */
  kind: 'request' | 'one-way' | 'synchronous';
  /** The only kind of window that is served; the main window when absent. */
  from?: WindowKind;
  /** Refused while nobody is signed in. */
  needsSession?: true;
  /**
   * The order is that of the page's parameters after the channel's name. When absent, the call
   * takes none, and `ArgumentsGiven` and `ArgumentsReceived` become the empty list.
   */
  arguments?: readonly Argument<unknown>[];
  /**
   * For the compiler only: the object in the table is empty, so there is nothing here to compare a
   * handler's result with at run time. Without it `Answer` is void, as for 'updater:install'.
   */
  answer?: Type<unknown>;
  /** For another window, or without the session it needs; null when absent. */
  refused?: Refusal;
  /** For arguments that fail their checks; as `refused` when absent. */
  malformed?: Refusal;
}

/** Carries a type in a table of values. */
interface Type<T> {
  /**
   * Optional, so that an empty object will do; reading it gives undefined. It has to mention T all
   * the same: types are compared by structure, and without it `Type<string>` and `Type<number>`
   * would be interchangeable.
   */
  readonly type?: T;
}
/**
 * T has to be written out, as in `type<boolean>()`. No parameter mentions it, so a bare `type()`
 * in a row would make the answer unknown.
 */
function type<T>(): Type<T> {
  return {};
}

/**
 * 33,554,432 bytes. `bytes` tests for "at most", so an array of exactly this length passes, and
 * one byte more gets the error of 'attachments:save-decrypted'.
 */
const LARGEST_DECRYPTED_ATTACHMENT = 32 * 1024 * 1024;
/**
 * 8,388,608 bytes for the body alone; the address and the request id in the same record don't
 * count towards it.
 */
const LARGEST_UPLOAD_PART = 8 * 1024 * 1024;
/**
 * A decimal number, unlike the two limits above, and so a little less than 2 MiB, which is
 * 2,097,152 bytes.
 */
const LARGEST_STREAM_FRAME = 2_000_000;

/**
 * A prefix of 6 characters and nine groups of 9, a hyphen with eight digits, make 87 characters in
 * all. Lower-case digits and blanks or a line break at either end fail. Keep it without the `g`
 * flag: `matching` calls `test` on this one object again and again, and a global pattern starts
 * the next test where the last match ended, so it could turn down a valid code.
 */
const RECOVERY_CODE = /^NADRI1(?:-[0-9A-F]{8}){9}$/;
/**
 * Tests length and alphabet: 36 hex digits or hyphens, in either case, which is the length of a
 * UUID written as text. Where the hyphens stand is left open. The remark on the `g` flag above
 * holds here too.
 */
const UPLOAD_REQUEST_ID = /^[0-9A-Fa-f-]{36}$/;

/**
 * `satisfies` checks the rows against `Channel` but keeps their own types, and `as const` keeps
 * kinds and refusals literal. Annotated as a plain `Record<string, Channel>`, the table would lose
 * its names and literals, and the types derived from it below would say nothing. A cast to
 * `Argument` changes types, not checks: 'notifications:show' tests `title` and `body`, and
 * whatever else the payload has passes untested. `matching(/./s)` asks for text that isn't empty;
 * the `s` flag lets a line break count as a character.
 */
export const channels = {
  // Updates
  'updater:get-state': { kind: 'request', answer: type<DesktopUpdateState>() },
  'updater:check': { kind: 'request', answer: type<DesktopUpdateState>() },
  'updater:download': { kind: 'request', answer: type<DesktopUpdateState>() },
  'updater:install': { kind: 'request' },
  'updater:postpone': { kind: 'one-way' },
  'updater:dismiss-post-update-summary': { kind: 'request', answer: type<DesktopUpdateState>() },
  'updater:ui-delivered': {
    kind: 'one-way',
    arguments: [oneOf(DELIVERED_UPDATE_STAGES), unchecked<string | undefined>()],
  },

  // Protected state and history
  'crypto:recovery-screen': { kind: 'one-way', arguments: [flag] },
  'crypto:save-recovery-file': {
    kind: 'request',
    arguments: [matching(RECOVERY_CODE)],
    answer: type<RecoveryFileSaveResult>(),
    refused: { error: 'Invalid recovery file' },
  },
  'crypto:invoke': {
    kind: 'request',
    arguments: [text, text, anyRecord],
    answer: type<Record<string, unknown>>(),
    refused: { error: 'Invalid crypto IPC' },
  },
  'history:purge-resources': { kind: 'request', refused: { error: 'Invalid history cleanup IPC' } },
  'crypto:preview-resource': {
    kind: 'request',
    arguments: [text, flag],
    answer: type<PreviewResource | null>(),
  },

  // Stored session
  'save-session': {
    kind: 'synchronous',
    arguments: [record({ accessToken: text, refreshToken: text })],
    answer: type<true>(),
    malformed: { answer: true },
  },
  'remove-token': { kind: 'synchronous', answer: type<true>() },
  'get-token': { kind: 'synchronous', answer: type<string | null>() },
  'get-session': { kind: 'synchronous', answer: type<StoredSession | null>() },

  // Input settings and keybindings
  'input-settings:get': { kind: 'synchronous', answer: type<DeviceInputSettings>() },
  'input-settings:set-activation-mode': {
    kind: 'request',
    arguments: [unchecked<MicrophoneActivationMode>()],
    answer: type<InputSettingsUpdateResult>(),
    refused: { answer: { ok: false } },
  },
  'keybindings:set': {
    kind: 'request',
    arguments: [oneOf(KEYBINDING_ACTIONS), unchecked<Keybinding | null>()],
    answer: type<InputSettingsUpdateResult>(),
    refused: { answer: { ok: false } },
  },
  'keybindings:capture-start': {
    kind: 'request',
    arguments: [oneOf(KEYBINDING_ACTIONS)],
    answer: type<boolean>(),
    refused: { answer: false },
  },
  'keybindings:capture-cancel': { kind: 'one-way' },

  // Desktop settings, closing and quitting
  'app-settings:get-close-behavior': { kind: 'request', answer: type<CloseBehavior>() },
  'app-settings:set-close-behavior': {
    kind: 'request',
    arguments: [unchecked<CloseBehavior>()],
    answer: type<CloseBehavior>(),
    refused: 'current-state',
  },
  'app-settings:get-launch-at-login': {
    kind: 'request',
    answer: type<LaunchAtLoginResult>(),
    refused: 'current-state',
  },
  'app-settings:set-launch-at-login': {
    kind: 'request',
    arguments: [flag],
    answer: type<LaunchAtLoginResult>(),
    refused: 'current-state',
  },
  'app-close:respond': {
    kind: 'request',
    arguments: [record({ action: oneOf(CLOSE_DIALOG_ACTIONS), remember: flag })],
    answer: type<CloseActionResponse>(),
    refused: { answer: { ok: false } },
  },
  'app-close:renderer-ready': { kind: 'one-way' },
  'app:shutdown-ready': { kind: 'one-way', arguments: [integer] },

  // Editing, deep links, sounds, telemetry and notifications
  'clipboard:write-text': { kind: 'request', arguments: [text] },
  'editor:command': { kind: 'request', arguments: [oneOf(EDITOR_COMMANDS)] },
  'invite:consume': { kind: 'request', answer: type<string | null>() },
  'user-link:consume': { kind: 'request', answer: type<string | null>() },
  'notifications:get-sound-url': { kind: 'request', answer: type<string>() },
  'sounds:get-data': {
    kind: 'request',
    arguments: [oneOf(SYSTEM_SOUND_NAMES)],
    answer: type<Uint8Array<ArrayBuffer>>(),
    malformed: { error: 'Unknown call sound' },
  },
  'audio:ensure-output-unmuted': { kind: 'request', answer: type<AudioOutputUnmuteResult>() },
  'telemetry:get-resource-metrics': { kind: 'request', answer: type<RuntimeResourceMetrics>() },
  'telemetry:get-runtime-diagnostics': { kind: 'request', answer: type<RuntimeTelemetryDiagnostics>() },
  'notifications:show': {
    kind: 'request',
    arguments: [record({ title: text, body: text }) as Argument<DesktopNotificationPayload>],
    answer: type<boolean>(),
    refused: { answer: false },
  },

  // Attachments
  'attachments:save-decrypted': {
    kind: 'request',
    needsSession: true,
    arguments: [record({ bytes: bytes(LARGEST_DECRYPTED_ATTACHMENT), suggestedName: text })],
    answer: type<AttachmentSaveResult>(),
    refused: { error: 'Invalid decrypted attachment save' },
  },
  'attachments:save': {
    kind: 'request',
    needsSession: true,
    arguments: [record({ url: text, suggestedName: text })],
    answer: type<AttachmentSaveResult>(),
    refused: { error: 'Нет активной сессии' },
    malformed: { error: 'Недопустимый адрес вложения' },
  },
  'attachments:upload-s3-part': {
    kind: 'request',
    arguments: [
      record({ requestId: matching(UPLOAD_REQUEST_ID), url: text, body: bytes(LARGEST_UPLOAD_PART) }),
    ],
    answer: type<string>(),
    refused: { error: 'Invalid S3 part upload request' },
  },
  'attachments:cancel-s3-part': { kind: 'one-way', arguments: [text] },

  // Screen sources
  'display-media:list-sources': {
    kind: 'request',
    answer: type<DisplayMediaSource[]>(),
    refused: { answer: [] },
  },
  'display-media:select-source': {
    kind: 'request',
    arguments: [orNothing(text), unchecked<boolean>()],
  },

  // Stream viewer windows
  'stream-viewer:open': {
    kind: 'request',
    arguments: [record({ streamId: matching(/./s), title: text, channelName: text })],
    answer: type<boolean>(),
    refused: { answer: false },
  },
  'stream-viewer:frame': { kind: 'one-way', arguments: [text, bytes(LARGEST_STREAM_FRAME)] },
  'stream-viewer:end': { kind: 'one-way', arguments: [text] },
  'stream-viewer:toggle-fullscreen': {
    kind: 'request',
    from: 'stream-viewer',
    answer: type<boolean>(),
    refused: { answer: false },
  },

  // Image viewer window
  'image-viewer:open': {
    kind: 'request',
    needsSession: true,
    arguments: [unchecked<DesktopImageViewerOpenPayload>()],
    answer: type<boolean>(),
    refused: { answer: false },
  },
  'image-viewer:get-state': {
    kind: 'request',
    from: 'image-viewer',
    answer: type<DesktopImageViewerState | null>(),
  },
  'image-viewer:get-image-source': {
    kind: 'request',
    from: 'image-viewer',
    arguments: [text],
    answer: type<string | null>(),
  },
  'image-viewer:save-original': {
    kind: 'request',
    from: 'image-viewer',
    needsSession: true,
    arguments: [text],
    answer: type<boolean>(),
    refused: { answer: false },
  },
  'image-viewer:set-active-index': {
    kind: 'request',
    from: 'image-viewer',
    arguments: [integer],
    answer: type<boolean>(),
    refused: { answer: false },
  },
  'image-viewer:close': { kind: 'one-way', from: 'image-viewer' },

  // External links
  'links:open-external': {
    kind: 'request',
    arguments: [text],
    refused: { error: 'Недопустимый адрес ссылки' },
  },

  // Plain chat calls of older pages
  'send-request': {
    kind: 'request',
    arguments: [text, orNothing(anyRecord)],
    answer: type<unknown>(),
    refused: { error: 'Invalid request' },
  },
  'get-chats': { kind: 'request', answer: type<unknown>(), refused: { answer: { chats: [] } } },
  'get-messages': {
    kind: 'request',
    arguments: [text],
    answer: type<unknown>(),
    refused: { answer: { messages: [], hasMore: false } },
  },
  'send-message': {
    kind: 'request',
    arguments: [text, text],
    answer: type<unknown>(),
    refused: { error: 'No token' },
  },
  'create-group-chat': {
    kind: 'request',
    arguments: [text, textList as Argument<string[] | undefined, string[]>],
    answer: type<unknown>(),
    refused: { error: 'No token' },
  },
  'get-participants': {
    kind: 'request',
    arguments: [text],
    answer: type<unknown>(),
    refused: { answer: [] },
  },
  'mark-as-read': { kind: 'request', arguments: [text, text as Argument<string | undefined, string>] },
} as const satisfies Record<string, Channel>;

/**
 * One row of the event table, for the way from the host to a page. Unlike a channel's `from`, `to`
 * has no default. The payload is given as a type alone, with no `Argument` to check it by.
 */
export interface HostEvent {
  /**
   * `EventTo` filters on this, so a page typed for 'main' can't subscribe to 'image-viewer:state'.
   * That holds in the compiler only: `bridge.on` is handed the bare name.
   */
  to: WindowKind;
  /** Without it the event carries nothing. */
  payload?: Type<unknown>;
}

/**
 * Names here are independent of those in `channels`. 'stream-viewer:frame' stands in both: there
 * the main page sends the stream's id and the bytes to the host, here the viewer gets the bytes
 * alone. `as const satisfies` is needed for the same reason as in that table.
 */
export const events = {
  'updater:state': { to: 'main', payload: type<DesktopUpdateState>() },
  /** The id of the handshake, to be returned on "app:shutdown-ready". */
  'app:before-quit': { to: 'main', payload: type<number>() },
  'app-close:requested': { to: 'main' },
  'app-close:hidden': { to: 'main' },
  'app-settings:close-behavior-changed': { to: 'main', payload: type<CloseBehavior>() },
  'invite:open': { to: 'main', payload: type<string>() },
  'user-link:open': { to: 'main', payload: type<string>() },
  'input-settings:changed': { to: 'main', payload: type<DeviceInputSettings>() },
  'keybindings:capture-result': { to: 'main', payload: type<KeybindingCaptureResult>() },
  'push-to-talk:start': { to: 'main' },
  'push-to-talk:end': { to: 'main' },
  'microphone:toggle': { to: 'main' },
  'global-input:status': { to: 'main', payload: type<GlobalInputStatus>() },
  'notifications:open-chat': { to: 'main', payload: type<string>() },
  'notifications:open-stream': { to: 'main', payload: type<StreamNotificationTarget>() },
  'stream-viewer:closed': { to: 'main', payload: type<string>() },
  'image-viewer:state': { to: 'image-viewer', payload: type<DesktopImageViewerState>() },
  'stream-viewer:frame': { to: 'stream-viewer', payload: type<Uint8Array<ArrayBuffer>>() },
  'stream-viewer:ended': { to: 'stream-viewer' },
} as const satisfies Record<string, HostEvent>;

/**
 * The exact types of the rows. Everything below is computed from these two, so a changed row
 * changes the signatures in `BridgeCalls` with it, and callers that no longer fit stop compiling.
 */
type Channels = typeof channels;
type Events = typeof events;

export type ChannelName = keyof Channels;
/**
 * Maps each name to itself or to never and then reads all the values as one union, from which
 * never drops out. For 'synchronous' that leaves 'save-session', 'remove-token', 'get-token',
 * 'get-session' and 'input-settings:get'. It keeps a page from awaiting an answer on a one-way
 * channel.
 */
export type ChannelOfKind<Kind extends Channel['kind']> = {
  [Name in ChannelName]: Channels[Name]['kind'] extends Kind ? Name : never;
}[ChannelName];
/** Channels whose refused answer is the current state. */
export type ChannelAnsweringState = {
  /**
   * Compares with the literal, so rows that refuse with an `answer` or an `error` drop out. What
   * remains is 'app-settings:set-close-behavior' and the two channels for launch at login. Only
   * `refused` is looked at: 'current-state' under `malformed` alone would not bring a row in here.
   */
  [Name in ChannelName]: Channels[Name] extends { refused: 'current-state' } ? Name : never;
}[ChannelName];

/**
 * This and `Received` part ways for `unchecked<CloseBehavior>()`: the page must give a
 * CloseBehavior, while the handler receives unknown and can't use the value before it has judged
 * it.
 */
type Given<A> = A extends Argument<infer T, infer _> ? T : never;
/**
 * For `bytes` this is an array over a plain ArrayBuffer, though the page may give one over another
 * kind of buffer.
 */
type Received<A> = A extends Argument<infer _, infer T> ? T : never;

/** What the page gives. */
export type ArgumentsGiven<Name extends ChannelName> = Channels[Name] extends {
  /**
   * Inferred as a list first, so that the mapped type runs over its positions and yields a tuple:
   * `[text, flag]` becomes `[string, boolean]`. `-readonly` undoes what `as const` did to the
   * list. A type that includes undefined keeps its position and doesn't become optional, which is
   * why a caller has to pass undefined explicitly.
   */
  arguments: infer List extends readonly unknown[];
}
  ? { -readonly [Index in keyof List]: Given<List[Index]> }
  : [];

/** What the host's handler receives. */
export type ArgumentsReceived<Name extends ChannelName> = Channels[Name] extends {
  /**
   * The same steps with the other type: 'input-settings:set-activation-mode' gives `[unknown]`
   * here and `[MicrophoneActivationMode]` for the page.
   */
  arguments: infer List extends readonly unknown[];
}
  ? { -readonly [Index in keyof List]: Received<List[Index]> }
  : [];

// biome-ignore lint/suspicious/noConfusingVoidType: a handler without an answer may return nothing
export type Answer<Name extends ChannelName> = Channels[Name] extends { answer: Type<infer T> } ? T : void;

export type EventName = keyof Events;
/**
 * Built like `ChannelOfKind`. For 'stream-viewer' it leaves 'stream-viewer:frame' and
 * 'stream-viewer:ended'; for a union of kinds it would give the events of all of them.
 */
export type EventTo<Kind extends WindowKind> = {
  [Name in EventName]: Events[Name]['to'] extends Kind ? Name : never;
}[EventName];
/** An event's payload as a list of arguments: one or none. */
export type EventPayload<Name extends EventName> = Events[Name] extends { payload: Type<infer T> } ? [T] : [];
