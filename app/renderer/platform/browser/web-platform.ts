/*
 * Implements the platform interface with what a browser page has. Calls for encryption go to the
 * protected store's client, and an 'identity' call also sets off housekeeping: a sweep of old
 * archives and a request for lasting storage. Session, uploads and sweep times are kept in memory
 * by the adapter, while installation, pushes and offline chats have objects of their own. Members
 * that need a desktop host answer with fixed values or do nothing, in keeping with the
 * capabilities, so callers need no separate path.
 */
import { DEFAULT_DEVICE_INPUT_SETTINGS, type DeviceInputSettings } from '@nadri/shared/input/keybindings';
import { MESSAGE_SOUND_FILE, SYSTEM_SOUND_FILES } from '@nadri/shared/system-sounds';
import type {
  DesktopNotificationPayload,
  DesktopUpdateState,
  StoredSession,
  SystemSoundName,
} from '../../../src/bridge/types';
import { fetchAttachmentBlob } from '../../content/fetch-attachment-blob';
import { savedFileName } from '../../content/media-files';
import { waitForCryptoQuiet } from '../../e2ee/crypto-activity';
import type { PlatformAdapter, PlatformCapabilities } from '../platform';
import { CryptoStoreClient, SWEEP_INTERVAL_MS } from './crypto-store-client';
import { isStandaloneDisplay } from './install-help';
import { offlineChats } from './offline/offline-chats';
import { inNotificationTurn } from './push/notification-turn';
import { WebPushController } from './push/web-push-controller';
import { saveBlob } from './save-blob';
import { WebAppController } from './web-app-controller';

/**
 * The one answer of all update methods here; the page's own updates go through `webApp`.
 */
const UPDATE_STATE: DesktopUpdateState = { stage: 'disabled', currentVersion: 'web', revision: 0 };
const UNSUPPORTED = 'Unsupported in browser';
/**
 * With the colon, as `URL.protocol` gives them.
 */
const EXTERNAL_PROTOCOLS = ['https:', 'http:', 'mailto:'];
/** Several videos may share a slow line, but a part that is never answered has to end. */
const PART_LIMIT_MS = 30 * 60_000;
/** Notifications from before encryption could show what was written. */
const LEGACY_NOTIFICATIONS: readonly unknown[] = ['chat-message', 'message'];

/**
 * Vite resolves the pattern at build time into a map from path to address. 'no-inline' keeps the
 * sounds as files of their own instead of data addresses in the script.
 */
const sounds = import.meta.glob<string>('../../../resources/sounds/*.mp3', {
  query: '?url&no-inline',
  import: 'default',
  eager: true,
});
/**
 * The key has to repeat the path of the pattern above, or nothing is found.
 */
const soundUrl = (file: string) => sounds[`../../../resources/sounds/${file}`] ?? '';

/** What only a host can announce never comes. */
const never = () => () => {};

/**
 * A fresh copy each time, so a caller that changes its settings doesn't change the shared
 * defaults.
 */
const defaultInputSettings = (): DeviceInputSettings => structuredClone(DEFAULT_DEVICE_INPUT_SETTINGS);

/**
 * Everything that is neither Windows nor a Mac counts as 'linux', phones and an absent platform
 * included. 'MacIntel' becomes 'macintel', which contains 'mac' and gives 'darwin'.
 */
export function browserPlatformName({ platform = '' }: { platform?: string } = navigator): string {
  const name = platform.toLowerCase();
  if (name.includes('win')) return 'win32';
  return name.includes('mac') ? 'darwin' : 'linux';
}

/** The links of invitations and profiles lead here by a parameter, which must not lead there again at a reload. */
function takeFromAddress(parameter: 'invite' | 'user'): string | null {
  const address = new URL(location.href);
  const value = address.searchParams.get(parameter);
  if (value === null) return null;
  address.searchParams.delete(parameter);
  // Replaces the current history entry and keeps its state: no navigation, and no step back to the
  // address with the parameter.
  history.replaceState(history.state, '', address);
  return value;
}

/**
 * The platform of an ordinary browser. The access token lives in memory; what renews it is a cookie that scripts can't
 * read. Nothing is started or opened before a member is used.
 */
export class WebPlatformAdapter implements PlatformAdapter {
  readonly platform = browserPlatformName();
  /**
   * Plain values are found out once, when the adapter is made. The two getters look anew at each
   * reading, since display mode and pointer can change while the page is open.
   */
  readonly capabilities: PlatformCapabilities = {
    kind: 'web',
    get standalone() {
      return isStandaloneDisplay();
    },
    get mobileTextInput() {
      // The pointer catches touch devices whose user agent names none of these systems, such as an
      // iPad that presents itself as a Mac.
      return /Android|iPhone|iPad|iPod/.test(navigator.userAgent) || matchMedia('(pointer: coarse)').matches;
    },
    secureSessionStorage: false,
    browserCookieSession: true,
    notifications: 'Notification' in globalThis,
    clipboard: !!navigator.clipboard?.writeText,
    attachmentDownloads: true,
    directUploads: true,
    externalLinks: true,
    screenSharing: !!navigator.mediaDevices?.getDisplayMedia,
    displaySourcePicker: false,
    systemAudioCapture: false,
    separateStreamViewer: false,
    separateImageViewer: false,
    systemSounds: true,
    audioOutputControl: false,
    globalKeybindings: false,
    windowLifecycle: false,
    updater: false,
    autostart: false,
    tray: false,
  };
  readonly webApp = new WebAppController();
  readonly webPush = new WebPushController();
  readonly offline = offlineChats;
  private readonly store = new CryptoStoreClient();
  /** Whether the cookie is still good shows at the first refresh. */
  private session: StoredSession | null = { accessToken: '', refreshToken: '' };
  /**
   * By request id, and only while the request runs.
   */
  private readonly uploads = new Map<string, AbortController>();
  /**
   * Becomes true when the question is put, whatever the answer: the browser is asked once per
   * page.
   */
  private isStorageKept = false;
  /** By account; `Infinity` while old archives are being removed. */
  private readonly nextSweeps = new Map<string, number>();

  async invokeCrypto(userId: string, operation: string, input?: Record<string, unknown>) {
    const result = await this.store.invoke(userId, operation, input);
    // Not awaited: the caller gets its identity at once, and the sweep reports its own failure.
    if (operation === 'identity') void this.removeOldArchives(userId);
    if (operation === 'identity' && !this.isStorageKept) {
      this.isStorageKept = true;
      // Keys and the only copies of messages lie in storage that the browser may otherwise clear.
      navigator.storage.persist().catch(() => {});
    }
    return result;
  }

  /** Where the user is busy, no message waits for this. */
  private async removeOldArchives(userId: string): Promise<void> {
    // An account without an entry is due at once. `Infinity` turns away every call that comes
    // while a sweep waits or runs.
    if (performance.now() < (this.nextSweeps.get(userId) ?? 0)) return;
    // Set before the first await, or two 'identity' calls in a row would start two sweeps.
    this.nextSweeps.set(userId, Number.POSITIVE_INFINITY);
    await waitForCryptoQuiet(userId, () => false);
    try {
      await this.store.invoke(userId, 'archive_gc');
      // The interval counts from the end of the removal, not from its start.
      this.nextSweeps.set(userId, performance.now() + SWEEP_INTERVAL_MS);
    } catch (error) {
      // Without an entry, the next 'identity' tries again instead of waiting for the interval.
      this.nextSweeps.delete(userId);
      console.warn('[crypto] Old archives were not removed', error);
    }
  }

  /**
   * Closes old notifications that may show message text. Does nothing where there is no service
   * worker, no registration or no way to list notifications.
   */
  async purgeLegacyResources(): Promise<void> {
    const registration = await navigator.serviceWorker?.getRegistration();
    if (!registration?.getNotifications) return;
    const legacyNotifications = async () =>
      (await inNotificationTurn(() => registration.getNotifications())).filter(({ data }) =>
        LEGACY_NOTIFICATIONS.includes(data?.notificationType ?? data?.type),
      );
    for (const notification of await legacyNotifications()) notification.close();
    // The list is read a second time, because `close()` doesn't tell whether it worked. The error
    // keeps the caller from taking the cleanup as done.
    if ((await legacyNotifications()).length) throw new Error('Legacy notification cleanup incomplete');
  }

  getToken(): string | null {
    // The empty token of a fresh page becomes null, so nobody sends it as a real one.
    return this.session?.accessToken || null;
  }

  /**
   * Null means signed out. A session with an empty token means that the cookie has yet to be
   * tried.
   */
  getSession(): StoredSession | null {
    return this.session;
  }

  /**
   * The refresh token stays empty because the cookie does its work.
   */
  saveSession(accessToken: string): void {
    this.session = { accessToken, refreshToken: '' };
  }

  removeToken(): void {
    offlineChats.endOfflineSession();
    this.session = null;
  }

  async copyText(text: string): Promise<void> {
    if (!this.capabilities.clipboard) throw new Error('Clipboard API is unavailable');
    await navigator.clipboard.writeText(text);
  }

  async getNotificationSoundUrl(): Promise<string> {
    return soundUrl(MESSAGE_SOUND_FILE);
  }

  /**
   * Fails on a bad status as well as on an empty body, so the caller doesn't get zero bytes to
   * decode.
   */
  async getSystemSoundData(name: SystemSoundName): Promise<Uint8Array<ArrayBuffer>> {
    const response = await fetch(soundUrl(SYSTEM_SOUND_FILES[name]));
    if (!response.ok) throw new Error(`System sound unavailable (${response.status})`);
    const bytes = new Uint8Array(await response.arrayBuffer());
    if (!bytes.length) throw new Error('System sound is empty');
    return bytes;
  }

  /**
   * A page can't see or change the system's volume, so it reports that nothing was muted.
   */
  async ensureAudioOutputUnmuted() {
    return { wasMuted: false, isMuted: false };
  }

  async getResourceMetrics() {
    return {};
  }

  async getTelemetryDiagnostics() {
    return {};
  }

  async showNotification({
    title,
    body,
    eventId,
    chatId,
    channelId,
  }: DesktopNotificationPayload): Promise<boolean> {
    const { trace, state } = this.webPush;
    // The capability comes first: where `Notification` doesn't exist, reading its permission would
    // throw.
    const isAllowed = this.capabilities.notifications && Notification.permission === 'granted';
    // Where pushes arrive, the service worker shows them, and nobody needs a second notification.
    if (!isAllowed || state.getState().supported) {
      // Recorded as not shown in both cases, but with a reason only if notifications are
      // unavailable. Leaving it to the service worker is no failure.
      trace.recordRealtimeProducer(
        eventId,
        chatId,
        false,
        isAllowed ? undefined : 'NOTIFICATION_UNAVAILABLE',
      );
      return false;
    }
    // A newer one of the same chat takes its place.
    const notification = new Notification(title, { body, tag: chatId ?? channelId });
    notification.addEventListener('click', () => window.focus());
    trace.recordRealtimeProducer(eventId, chatId, true);
    return true;
  }

  onNotificationOpenChat = never;
  onNotificationOpenStream = never;

  /**
   * Gives the token once: the parameter is gone from the address afterwards, so a second call
   * returns null.
   */
  async consumeInviteToken(): Promise<string | null> {
    return takeFromAddress('invite');
  }

  onInviteOpen = never;

  async consumeUserLink(): Promise<string | null> {
    return takeFromAddress('user');
  }

  onUserLinkOpen = never;

  /**
   * Downloads the whole file into memory with the current token before saving it; a failed
   * download rejects and saves nothing.
   */
  async saveAttachment(url: string, suggestedName: string) {
    const file = await fetchAttachmentBlob(url, this.getToken());
    saveBlob(file, savedFileName(file, suggestedName));
    return { saved: true };
  }

  async uploadS3Part(requestId: string, url: string, body: Uint8Array<ArrayBuffer>): Promise<string> {
    const upload = new AbortController();
    this.uploads.set(requestId, upload);
    try {
      // Whichever comes first ends the request: `cancelS3Part` with an `AbortError`, the time
      // limit with a `TimeoutError`.
      const signal = AbortSignal.any([upload.signal, AbortSignal.timeout(PART_LIMIT_MS)]);
      const response = await fetch(url, { method: 'PUT', body, signal });
      if (!response.ok) throw new Error(`Upload failed (${response.status})`);
      // Empty if the storage sends no ETag or its CORS rules don't expose the header to the page.
      return response.headers.get('etag') ?? '';
    } finally {
      // Runs after success, failure and cancellation alike, so the map doesn't keep finished
      // requests.
      this.uploads.delete(requestId);
    }
  }

  /**
   * An id that is unknown or already finished is passed over. Otherwise the promise of
   * `uploadS3Part` rejects.
   */
  cancelS3Part(requestId: string): void {
    this.uploads.get(requestId)?.abort();
  }

  async openExternal(url: string): Promise<void> {
    // Resolving first means that the check sees the real protocol: '/legal/terms' takes that of
    // the page, while 'javascript:' keeps its own and is refused.
    const { protocol, href } = new URL(url, location.href);
    if (!EXTERNAL_PROTOCOLS.includes(protocol)) throw new Error('Unsupported URL protocol');
    // A busy page would ask whether to leave it, which a mail program doesn't need.
    if (protocol === 'mailto:' && !this.webApp.state.getState().busy) location.assign(href);
    else window.open(href, '_blank', 'noopener,noreferrer');
  }

  async listDisplayMediaSources() {
    return [];
  }

  async selectDisplayMediaSource(): Promise<void> {}

  /**
   * False says that no separate window was opened, as `separateStreamViewer` announces.
   */
  async openStreamViewer() {
    return false;
  }

  async openImageViewer() {
    return false;
  }

  sendStreamViewerFrame(): void {}
  endStreamViewer(): void {}
  onStreamViewerClosed = never;

  async getCloseBehavior() {
    return 'quit' as const;
  }

  /**
   * The wish is ignored and the unchanged behaviour returned, so a caller that shows the answer
   * shows what applies.
   */
  async setCloseBehavior() {
    return 'quit' as const;
  }

  onCloseBehaviorChanged = never;

  async getLaunchAtLogin() {
    return { enabled: false, ok: false, error: UNSUPPORTED };
  }

  async setLaunchAtLogin() {
    return { enabled: false, ok: false, error: UNSUPPORTED };
  }

  notifyCloseDialogReady(): void {}
  onCloseRequested = never;
  onHiddenToTray = never;

  async respondToCloseRequest() {
    return { ok: false, error: UNSUPPORTED };
  }

  onBeforeQuit = never;

  getInputSettings(): DeviceInputSettings {
    return defaultInputSettings();
  }

  /**
   * Nothing is stored: the refusal comes with the defaults that stay in force. `setKeybinding`
   * does the same.
   */
  async setMicrophoneActivationMode() {
    return { ok: false, settings: defaultInputSettings() };
  }

  async setKeybinding() {
    return { ok: false, settings: defaultInputSettings() };
  }

  async startKeybindingCapture() {
    return false;
  }

  cancelKeybindingCapture(): void {}
  onInputSettingsChanged = never;
  onKeybindingCaptureResult = never;
  onPushToTalkStart = never;
  onPushToTalkEnd = never;
  onMicrophoneToggle = never;

  async getUpdateState() {
    return UPDATE_STATE;
  }

  async checkForUpdates() {
    return UPDATE_STATE;
  }

  async downloadUpdate() {
    return UPDATE_STATE;
  }

  async installUpdate(): Promise<void> {}

  postponeUpdate(): void {}

  async dismissPostUpdateSummary() {
    return UPDATE_STATE;
  }

  onUpdateState = never;
  reportUpdateUiDelivered(): void {}
}

/**
 * One instance for the whole page, made at import. Session, uploads and sweep times live in it,
 * and a second adapter would know nothing of them.
 */
export const platformAdapter: PlatformAdapter = new WebPlatformAdapter();
