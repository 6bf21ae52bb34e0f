/*
 * Reports to the web app controller under two separate keys whether the account is in the middle
 * of something. One stands for activities such as calls and uploads, the other for text or
 * messages that exist only in the page. A change in any watched store recomputes both, and so does
 * a timer.
 */
import type { StoreApi } from 'zustand/vanilla';
import type { AttachmentUploadQueue } from '../../attachments/uploads/attachment-upload-queue';
import { isTerminal } from '../../calls/call-state';
import type { DirectCallController } from '../../calls/direct-call-controller';
import type { AccountPart } from '../../core/account-part';
import { type WebAppController, WRITING } from '../../platform/browser/web-app-controller';
import type { DeviceTrust } from '../../security/device-trust';
import type { VoiceSession } from '../live-sessions/live-sessions';
import type { NavigationState } from '../window/navigation';

interface Activities {
  readonly call: Pick<DirectCallController, 'state' | 'sessionActivity'>;
  readonly voice: Pick<VoiceSession, 'subscribe' | 'sessionActivity'>;
  readonly uploads: AttachmentUploadQueue['state'];
  readonly composers: StoreApi<{ readonly hasUnsaved: boolean }>;
  readonly outbox: StoreApi<{ readonly items: readonly { readonly durable: boolean }[] }>;
  readonly navigation: StoreApi<NavigationState>;
  readonly trust: DeviceTrust['state'];
}

const HOLDER = 'app';
/** A session that is over lets go of the microphone without a word. */
const CHECK_INTERVAL_MS = 2_000;

/** Keeps a newer version from reloading the page while the account does what a reload would destroy. */
export class BusyState implements AccountPart {
  constructor(
    private readonly webApp: Pick<WebAppController, 'setBusy'>,
    private readonly activities: Activities,
  ) {}

  /**
   * Call it once per account and keep the returned function: it is what takes the two marks back.
   */
  start(): () => void {
    const { call, voice, uploads, composers, outbox, navigation, trust } = this.activities;
    const update = () => {
      this.webApp.setBusy(HOLDER, this.isBusy());
      // On a full disk only the page has what was sent.
      const isUnsafe = outbox.getState().items.some(({ durable }) => !durable);
      // One message with durable false is enough, even when no composer holds unsaved text.
      this.webApp.setBusy(WRITING, composers.getState().hasUnsaved || isUnsafe);
    };
    const timer = setInterval(update, CHECK_INTERVAL_MS);
    // The voice session is subscribed to directly, the call through its state store.
    const stops = [call.state, voice, uploads, composers, outbox, navigation, trust].map((each) =>
      each.subscribe(update),
    );
    // Subscribing reports later changes only. Without this call, work already under way would go
    // unnoticed until the first tick, two seconds later.
    update();
    // Timer and subscriptions end before the marks are cleared, so no update can set them again
    // and leave the page busy for an account that is closed.
    return () => {
      clearInterval(timer);
      for (const stop of stops) stop();
      this.webApp.setBusy(HOLDER, false);
      this.webApp.setBusy(WRITING, false);
    };
  }

  /**
   * One activity suffices. A call counts twice over: by a status that is neither idle nor
   * terminal, and by its session, which can outlast the status. Uploads count as long as the queue
   * lists a job, whatever its state.
   */
  private isBusy(): boolean {
    const { call, voice, uploads, navigation, trust } = this.activities;
    const callState = call.state.getState();
    return (
      (callState.status !== 'idle' && !isTerminal(callState)) ||
      call.sessionActivity() !== 'none' ||
      voice.sessionActivity() !== 'none' ||
      uploads.getState().jobs.length > 0 ||
      // Shown once, for the user to keep.
      trust.getState().recoverySet !== '' ||
      navigation.getState().openDialogs.some(({ kind }) => kind === 'meeting')
    );
  }
}
