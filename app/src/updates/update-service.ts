/*
 * Runs an update from the first check to the final quit and keeps the page informed. State lives
 * in an UpdaterLifecycle, which sends each change to the page; the UpdateClient does the network
 * and disk work. A check leads to 'available', a download to 'downloaded', and after a short delay
 * the package is unpacked and the application quits; the installing itself happens in the
 * will-quit handler. Two flags carry the user's wishes across these asynchronous steps: whether to
 * install after the download, and whether a quit was already requested. Failures end as an 'error'
 * stage with a fixed text instead of rejecting.
 */
import { APP_VERSION } from '@nadri/shared/configuration';
import type { DeliveredUpdateStage, DesktopUpdateState, UpdateCheckReason } from '../bridge/types';
import { DELIVERED_UPDATE_STAGES } from '../bridge/types';
import type { HostContext, UpdateService } from '../host-services';
import type { UpdateClient } from './update-client';
import { categorizeUpdaterError, safeUpdaterErrorCode, UpdaterLifecycle } from './updater-lifecycle';
import { VersionStateFile } from './version-state';

/** Time to read that the download is complete before the application closes. */
const INSTALL_DELAY_MS = 750;

/**
 * The first four texts go with the stage 'disabled', the last three with 'error'. The page gets
 * these instead of the text of the underlying error.
 */
const PILOT_MESSAGE = 'Автообновление отключено в пилотной сборке RNNoise.';
const MACOS_MESSAGE = 'Автообновление пока отключено в версии Nadri для macOS.';
const DEVELOPMENT_MESSAGE = 'Проверка обновлений доступна только в установленной версии Nadri.';
const FOREIGN_INSTALLATION_MESSAGE = 'Обновления этой установки ставит система.';
const CHECK_FAILED_MESSAGE = 'Не удалось проверить обновления. Попробуйте ещё раз.';
const DOWNLOAD_FAILED_MESSAGE = 'Не удалось загрузить обновление. Попробуйте ещё раз.';
const UPDATE_FAILED_MESSAGE = 'Не удалось обновить приложение. Попробуйте ещё раз.';

export type UpdateServiceContext = Pick<
  HostContext,
  'platform' | 'isPilotBuild' | 'sendToMain' | 'quitReason' | 'beginUpdateQuit'
>;

export interface UpdateServiceOptions {
  /** null where this installation can't update itself. */
  client: UpdateClient | null;
  currentVersion?: string;
  suppressAutomaticUi?: boolean;
}

/** Informs the page about new versions and installs those that the user asked for. */
export class Updates implements UpdateService {
  private readonly lifecycle: UpdaterLifecycle;
  private readonly versionState: VersionStateFile;
  /** The download is to be installed as soon as it is complete, which restarts the application. */
  private installAfterDownload = false;
  /** The application was asked to quit for the update. Still true later means that it refused. */
  private installRequested = false;

  constructor(
    private readonly context: UpdateServiceContext,
    private readonly options: UpdateServiceOptions,
  ) {
    this.versionState = new VersionStateFile(context.platform.app.userDataPath);
    this.lifecycle = new UpdaterLifecycle({
      currentVersion: options.currentVersion ?? APP_VERSION,
      suppressAutomaticUi: options.suppressAutomaticUi ?? false,
      emit: (state) => context.sendToMain('updater:state', state),
    });
  }

  state(): DesktopUpdateState {
    return this.lifecycle.getState();
  }

  /**
   * beginVersion may return null; it is turned into undefined because the lifecycle removes
   * undefined fields from the state.
   */
  setUpPostUpdateSummary(): void {
    const { currentVersion } = this.state();
    const postUpdateSummary = this.versionState.beginVersion(currentVersion) ?? undefined;
    this.lifecycle.patch({ currentVersion, postUpdateSummary });
  }

  dismissPostUpdateSummary(): DesktopUpdateState {
    this.versionState.markSummarySeen(this.state().currentVersion);
    return this.lifecycle.patch({ postUpdateSummary: undefined });
  }

  /**
   * Returns whether updates can run here. The quit handler is registered only in that case, so a
   * disabled build does no update work while quitting.
   */
  setUp(): boolean {
    const message = this.context.isPilotBuild ? PILOT_MESSAGE : this.disabledMessage();
    if (message !== null) {
      this.lifecycle.patch({ stage: 'disabled', message });
      return false;
    }
    this.options.client?.cleanUp();
    this.context.platform.app.onWillQuit(() => this.finishQuit());
    return true;
  }

  async check(reason: UpdateCheckReason): Promise<DesktopUpdateState> {
    // Returns without a patch, so the revision stays as it is; the branch below adds one for each
    // check.
    if (this.context.isPilotBuild) return this.state();
    const message = this.disabledMessage();
    const { client } = this.options;
    if (message !== null || !client)
      return this.lifecycle.patch({ stage: 'disabled', message: message ?? undefined });
    // A refused check may still change the state: a manual request during a silent check takes
    // that one over, and its result is then shown.
    if (!this.lifecycle.beginCheck(reason)) return this.state();
    this.logTelemetry('check-start', { reason });
    try {
      this.logTelemetry('checking', { reason: this.state().checkReason });
      const update = await client.checkForUpdates();
      // Read again after the wait, because a manual check may have taken over meanwhile: a check
      // begun as 'startup' with its notification suppressed can end as 'manual' and visible.
      const { checkReason, notificationSuppressed } = this.state();
      if (update) {
        this.lifecycle.available(update.version, update.releaseName, update.releaseNotes);
        const details = { targetVersion: update.version, reason: checkReason, notificationSuppressed };
        this.logTelemetry('available', details);
      } else {
        this.lifecycle.notAvailable();
        this.logTelemetry('not-available', { reason: checkReason });
      }
    } catch (error) {
      this.recordError('check', error, CHECK_FAILED_MESSAGE);
    }
    return this.state();
  }

  /**
   * Accepts a first attempt from 'available' and a retry from 'error'; in other stages, such as a
   * running download, it returns the state unchanged. After a failed check with no earlier offer,
   * the client throws and the page sees the download error.
   */
  async download(): Promise<DesktopUpdateState> {
    const { client } = this.options;
    const { stage } = this.state();
    if (!client || (stage !== 'available' && stage !== 'error')) return this.state();
    // Set before the wait, so that a postpone() during the download can clear it again.
    this.installAfterDownload = true;
    this.lifecycle.patch({ stage: 'downloading', percent: 0, message: undefined });
    try {
      const { version } = await client.downloadUpdate((progress) =>
        this.lifecycle.patch({ stage: 'downloading', ...progress, message: undefined }),
      );
      this.lifecycle.patch({
        stage: 'downloaded',
        availableVersion: version,
        percent: 100,
        message: undefined,
      });
      // A postpone() during the download could only clear the flag, as the stage was not
      // 'downloaded' yet. Repeating it now takes the state back to 'available'.
      if (!this.installAfterDownload) this.postpone();
      // Started for a postponed update too: quitAndInstall then unpacks it for the next quit and
      // stops short of quitting.
      setTimeout(() => void this.quitAndInstall(), INSTALL_DELAY_MS);
    } catch (error) {
      this.installAfterDownload = false;
      this.recordError('download', error, DOWNLOAD_FAILED_MESSAGE);
    }
    return this.state();
  }

  /**
   * The package stays with the client, so a later download() of the same version finishes without
   * a transfer.
   */
  postpone(): void {
    this.installAfterDownload = false;
    const { stage, availableVersion, releaseName, releaseNotes } = this.state();
    if (stage === 'downloaded' && availableVersion)
      this.lifecycle.available(availableVersion, releaseName, releaseNotes);
  }

  install(): void {
    if (this.state().stage === 'downloaded') void this.quitAndInstall();
  }

  /**
   * Does nothing unless a quit for the update was tried before; closing the kit alone must not
   * restart the application.
   */
  recoveryScreenClosed(): void {
    if (this.installRequested) this.install();
  }

  reportUiDelivered(stage: DeliveredUpdateStage, targetVersion: unknown): void {
    if (!DELIVERED_UPDATE_STAGES.includes(stage)) return;
    // The value comes from the page, so it is logged only as 1 to 64 harmless characters: '1.1.0'
    // passes, a text of 65 characters is left out.
    const isVersion = typeof targetVersion === 'string' && /^[A-Za-z0-9.+-]{1,64}$/.test(targetVersion);
    this.logTelemetry('ui-state-delivered', { stage, targetVersion: isVersion ? targetVersion : undefined });
  }

  /**
   * The order decides when several reasons apply: an unpackaged build on macOS gets the macOS
   * text. null means that updates can run.
   */
  private disabledMessage(): string | null {
    const { app } = this.context.platform;
    if (app.os === 'darwin') return MACOS_MESSAGE;
    if (!app.isPackaged) return DEVELOPMENT_MESSAGE;
    return this.options.client ? null : FOREIGN_INSTALLATION_MESSAGE;
  }

  private async quitAndInstall(): Promise<void> {
    try {
      // Before the quit begins: afterwards nobody could see it. One that was postponed is ready for the next quit.
      await this.options.client?.prepareInstall();
    } catch (error) {
      this.installAfterDownload = false;
      this.recordError('update', error, UPDATE_FAILED_MESSAGE);
      return;
    }
    // A quit that is under way installs the update as well, but the user did not ask for a restart.
    if (this.context.quitReason() !== null || !this.installAfterDownload) return;
    // Set before quit(), which the window may hold back. recoveryScreenClosed relies on it to try
    // again, and that retry goes through only once quitReason() is null again.
    this.installRequested = true;
    // Has to precede quit(): finishQuit restarts the application only if it finds the quit reason
    // 'update'.
    this.context.beginUpdateQuit();
    this.context.platform.app.quit();
  }

  /**
   * Runs for any quit, so a package that was downloaded or postponed is installed even when the
   * user simply closes the application. An error is recorded rather than thrown into the quit.
   */
  private async finishQuit(): Promise<void> {
    try {
      await this.options.client?.finish({ restart: this.context.quitReason() === 'update' });
    } catch (error) {
      this.recordError('update', error, UPDATE_FAILED_MESSAGE);
    }
  }

  /** Neither the feed's address nor the error's text is logged. */
  private recordError(operation: 'check' | 'download' | 'update', error: unknown, message: string): void {
    const category = categorizeUpdaterError(error);
    // errorCode is undefined when the code is not a plain one, and the key then drops out of the
    // JSON line.
    this.logTelemetry('error', { operation, category, errorCode: safeUpdaterErrorCode(error) });
    console.error(`[updater] ${operation} failed (${category})`);
    this.lifecycle.error(message);
  }

  private logTelemetry(event: string, details: Record<string, unknown>): void {
    const { currentVersion } = this.state();
    const name = this.options.client?.channel ?? '';
    // A channel name enters the log only as 1 to 32 letters, digits, dots or hyphens; anything
    // else is logged as 'latest'.
    const channel = /^[A-Za-z0-9.-]{1,32}$/.test(name) ? name : 'latest';
    console.info(`[updater-telemetry] ${JSON.stringify({ event, currentVersion, channel, ...details })}`);
  }
}
