/*
 * Turns the updater's states into a store that says whether a notice is open and what it shows.
 * Events, the first query and the reply to a dismissed summary all pass through take, which drops
 * outdated states, repeats a held-back download and then opens, keeps or closes the notice.
 */
import { createStore } from 'zustand/vanilla';
import type { DesktopUpdateState } from '../../../src/bridge/types';
import type { PlatformAdapter } from '../../platform/platform';

export type UpdatePlatform = Pick<
  PlatformAdapter,
  | 'getUpdateState'
  | 'onUpdateState'
  | 'downloadUpdate'
  | 'dismissPostUpdateSummary'
  | 'reportUpdateUiDelivered'
>;

const OPENING_STAGES: readonly string[] = ['available', 'downloading', 'downloaded'];

export interface UpdateNoticeState {
  readonly open: boolean;
  readonly shown: DesktopUpdateState;
}

/** Follows the host's updater and decides what to show to the user. */
export class UpdateNotice {
  readonly state = createStore<UpdateNoticeState>(() => ({
    open: false,
    shown: { stage: 'idle', currentVersion: '0.0.0', revision: 0 },
  }));
  private revision = 0;
  private reportedRevision: number | null = null;
  /**
   * Lets an error through to the user; failed background checks stay silent. Closing the notice
   * resets it.
   */
  private isDownloadAsked = false;
  /** The host was checking when it was asked, and downloads only what it has just found. */
  private isDownloadHeldBack = false;

  constructor(private readonly platform: UpdatePlatform) {}

  start(): () => void {
    let isOver = false;
    const take = (state: DesktopUpdateState) => !isOver && this.take(state);
    // Subscribing before querying leaves no gap in which a change could be lost; the revision
    // decides if the answer comes late.
    const unsubscribe = this.platform.onUpdateState(take);
    this.platform.getUpdateState().then(take, (error) => {
      console.warn('[updates] the state is unknown', error);
    });
    return () => {
      isOver = true;
      unsubscribe();
    };
  }

  /**
   * An arrow field, like download, so the dialog can pass it as a handler without losing this.
   */
  readonly close = (): void => {
    const { shown } = this.state.getState();
    if (shown.postUpdateSummary) {
      void this.dismissSummary();
      return;
    }
    if (shown.stage === 'downloading' || shown.stage === 'downloaded') return;
    this.isDownloadAsked = false;
    this.isDownloadHeldBack = false;
    this.state.setState({ open: false });
  };

  readonly download = (): void => {
    this.isDownloadAsked = true;
    this.platform.downloadUpdate().then(
      ({ stage }) => {
        // If the user closed the notice before the reply came, nothing is held back.
        this.isDownloadHeldBack = stage === 'checking' && this.isDownloadAsked;
      },
      (error) => console.warn('[updates] the download did not start', error),
    );
  };

  private async dismissSummary(): Promise<void> {
    this.state.setState({ open: false });
    try {
      this.take(await this.platform.dismissPostUpdateSummary());
    } catch (error) {
      console.warn('[updates] the summary will be shown again', error);
    }
  }

  private take(state: DesktopUpdateState): void {
    if (state.revision < this.revision) return;
    this.revision = state.revision;
    const { stage, availableVersion } = state;
    if (stage !== 'checking' && this.isDownloadHeldBack) {
      // Cleared before download is called, so the next state does not start another one.
      this.isDownloadHeldBack = false;
      if (stage === 'available') this.download();
    }
    if (this.shouldShow(state)) {
      this.state.setState({ open: true, shown: state });
      // The same revision can arrive as an event and as an answer, but is reported once.
      if (this.reportedRevision === state.revision) return;
      this.reportedRevision = state.revision;
      this.platform.reportUpdateUiDelivered(stage, availableVersion);
    } else if (stage !== 'checking' && stage !== 'error') {
      // A check that is running or has failed changes nothing; any other result replaces the notice.
      this.state.setState({ open: false });
    }
  }

  private shouldShow({ stage, notificationSuppressed, postUpdateSummary }: DesktopUpdateState): boolean {
    if (stage === 'error' && this.isDownloadAsked) return true;
    if (notificationSuppressed) return false;
    return postUpdateSummary !== undefined || OPENING_STAGES.includes(stage);
  }
}
