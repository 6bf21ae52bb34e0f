import { MEETINGS_WEB_ORIGIN } from '@nadri/shared/configuration';
import { parseMeetingLink } from '@nadri/shared/links/meeting-link';
import { createStore } from 'zustand/vanilla';
import { MicrophonePostponedError } from '../audio/microphone';
import { beforeClosing } from '../core/closing';
import { SleepWatch } from '../core/sleep-watch';
import { until } from '../core/until';
import { UserError } from '../core/user-error';
import { readLocalText, writeLocalText } from '../platform/browser/local-text';
import type { PlatformAdapter } from '../platform/platform';
import { downloadMeetingDiagnostics } from './diagnostics/meeting-diagnostics-store';
import { failScreenShare } from './fail-screen-share';
import { MeetingMicrophone } from './meeting-microphone';
import { statusOf } from './meeting-request';
import type { DetailsPanel, MeetingRoomState } from './meeting-room-state';
import type { MeetingVisit, MeetingVisitState } from './meeting-visit';
import type { MeetingsClient } from './meetings-client';
import { poll } from './poll';
import { hasConsented, RecordingNotice } from './recording/recording-notice';

const STATUS_INTERVAL_MS = 5000;
const MUTED_KEY = 'nadri.muted-meeting';
const TALKING_ELSEWHERE =
  'Вы уже разговариваете в другой вкладке. Сначала завершите текущий звонок или выйдите из голосового канала либо встречи.';
const CONNECTION_FAILED = 'Не удалось подключиться';
const WITHOUT_MICROPHONE =
  'Микрофон недоступен. Можно войти и слушать без него: нажмите «Войти во встречу» ещё раз. Или проверьте устройство и разрешение на микрофон.';

export interface MeetingRoomServices {
  readonly client: MeetingsClient;
  readonly platform: Pick<
    PlatformAdapter,
    'capabilities' | 'copyText' | 'listDisplayMediaSources' | 'selectDisplayMediaSource'
  >;
  /** The name that the user probably joins with. */
  readonly displayName?: string;
  /** The meeting to begin with. */
  readonly link?: string | undefined;
  /** Where the page's session remembers the meeting that the user has created. */
  readonly storageKey?: string;
  /** Whether those in another conversation would hear what the user says in the meeting. */
  readonly isTalkingElsewhere?: () => Promise<boolean>;
}

const NO_MEETING = {
  link: null,
  expiresAt: null,
  statusText: '',
  errorText: '',
  ended: false,
  unavailable: false,
  isHost: false,
  hasLeft: false,
} satisfies Partial<MeetingRoomState>;

const ENDED = { ended: true, statusText: 'Встреча завершена' } satisfies Partial<MeetingRoomState>;

export const meetingUrl = (link: string): string => `${MEETINGS_WEB_ORIGIN}/m/${link}`;

/** One meeting at a time: chosen, joined and left. Guests without an account use it as well. */
export class MeetingRoom {
  readonly state = createStore<MeetingRoomState>(() => ({
    ...NO_MEETING,
    displayName: '',
    busy: false,
    joinWithMicrophoneOff: false,
    testedMicrophone: null,
    panel: null,
    screenSources: [],
    visit: null,
  }));
  readonly recordingNotice: RecordingNotice;
  /** The running action. Leaving abandons it, so that the next one doesn't have to wait. */
  private action: object | null = null;
  /** Aborted once the meeting is over, or another one is chosen. */
  private following = new AbortController();
  private microphone: MeetingMicrophone | null = null;
  /** Also while it is still connecting. */
  private visit: MeetingVisit | null = null;
  /** The user knows that they can't be heard, and comes in all the same. */
  private mayBeUnheard = false;
  /** Settles when the service knows that the user has left. */
  private farewell: Promise<void> = Promise.resolve();

  constructor(
    private readonly services: MeetingRoomServices,
    /** The media client is large: it is loaded when somebody joins. */
    private readonly loadVisit: () => Promise<Pick<typeof import('./meeting-visit'), 'MeetingVisit'>> = () =>
      import('./meeting-visit'),
  ) {
    this.recordingNotice = new RecordingNotice(services.client);
    // Whoever is inside is asked there.
    this.state.subscribe(({ link, visit, ended, unavailable }) =>
      this.recordingNotice.watch(visit || ended || unavailable ? null : link),
    );
    this.set({ displayName: services.displayName ?? '' });
  }

  /** Returns a function that leaves the meeting. */
  start(): () => void {
    const link = this.services.link ?? this.storedLink();
    if (link) this.open(link);
    const leave = () => this.leave();
    window.addEventListener('pagehide', leave);
    // When the application quits, the page would end before the request is out.
    const unsubscribe = beforeClosing(async () => {
      leave();
      await this.farewell;
    });
    return () => {
      unsubscribe();
      window.removeEventListener('pagehide', leave);
      this.close(NO_MEETING);
    };
  }

  get client(): MeetingsClient {
    return this.services.client;
  }

  get canShareScreen(): boolean {
    return this.services.platform.capabilities.screenSharing;
  }

  get hasSystemAudio(): boolean {
    return this.services.platform.capabilities.systemAudioCapture;
  }

  // Choosing a meeting

  readonly createMeeting = () =>
    this.run(async (isWanted) => {
      const { url, expiresAt } = await this.client.create();
      if (!isWanted()) return;
      this.storeLink(url);
      this.open(new URL(url).pathname.split('/').at(-1)!);
      this.set({ expiresAt, isHost: true });
    });

  openMeetingLink(text: string): void {
    const link = parseMeetingLink(text);
    if (link) this.open(link);
    else this.set({ errorText: `Вставьте ссылку вида ${MEETINGS_WEB_ORIGIN}/m/…` });
  }

  startNewMeeting(): void {
    this.storeLink(null);
    this.close(NO_MEETING);
  }

  private open(link: string): void {
    this.close({ ...NO_MEETING, link, joinWithMicrophoneOff: wasMutedIn(link) });
    this.following = new AbortController();
    const { signal } = this.following;
    void this.readStatus(link, signal);
    void this.readHost(link, signal);
  }

  private async readHost(link: string, signal: AbortSignal): Promise<void> {
    const known = new AbortController();
    const read = async () => {
      try {
        const isHost = await this.client.isHost(link);
        known.abort();
        if (!signal.aborted && isHost) this.set({ isHost });
      } catch {
        // The next poll repeats it.
      }
    };
    await poll(read, STATUS_INTERVAL_MS, AbortSignal.any([signal, known.signal]));
  }

  private async readStatus(link: string, signal: AbortSignal): Promise<void> {
    let isKnown = false;
    let failure = '';
    const read = async () => {
      try {
        const { expiresAt } = await this.client.status(link);
        if (signal.aborted) return;
        this.set({ expiresAt });
        if (isKnown) return;
        isKnown = true;
        // The user may have done something meanwhile, and reads of that.
        const { statusText, errorText } = this.state.getState();
        this.set({
          statusText: statusText || 'Встреча открыта',
          errorText: errorText === failure ? '' : errorText,
        });
      } catch (error) {
        if (signal.aborted) return;
        const status = statusOf(error);
        if (status === 410) this.close(ENDED);
        else if (status === 404 && !this.visit) this.close({ unavailable: true });
        else if (!isKnown && !this.visit) {
          failure = textOf(error);
          this.set({ errorText: failure });
        }
      }
    };
    await poll(read, STATUS_INTERVAL_MS, signal);
  }

  /** Ends what the user does in the meeting or before it, and follows it no longer. */
  private close(change: Partial<MeetingRoomState>): void {
    this.following.abort();
    this.endVisit({ statusText: '', errorText: '', ...change });
  }

  // Before joining

  setDisplayName(displayName: string): void {
    this.set({ displayName });
  }

  toggleJoinMicrophone(): void {
    const joinWithMicrophoneOff = !this.state.getState().joinWithMicrophoneOff;
    this.set({ joinWithMicrophoneOff });
    // The meeting may be about to get it.
    if (joinWithMicrophoneOff && this.visit) this.closeMicrophone();
  }

  readonly startMicrophoneTest = () =>
    this.run(async (isWanted) => {
      const { stream } = await this.openMicrophone();
      if (!isWanted()) return;
      this.set({
        testedMicrophone: stream,
        statusText: 'Микрофон проверяется. Звук пока никому не передаётся.',
      });
    });

  stopMicrophoneTest(): void {
    this.closeMicrophone();
    this.set({ statusText: 'Проверка микрофона остановлена' });
  }

  private async openMicrophone(): Promise<MeetingMicrophone> {
    if (this.microphone) return this.microphone;
    const microphone = new MeetingMicrophone({
      opened: (stream) => this.state.getState().testedMicrophone && this.set({ testedMicrophone: stream }),
      status: (statusText) => this.set({ statusText }),
      error: (errorText) => this.set({ errorText }),
      lost: () => this.loseMicrophone(),
    });
    this.microphone = microphone;
    try {
      await microphone.open();
      return microphone;
    } catch (error) {
      if (this.microphone === microphone) this.closeMicrophone();
      throw error;
    }
  }

  private closeMicrophone(): void {
    this.microphone?.close();
    this.microphone = null;
    this.set({ testedMicrophone: null });
  }

  private loseMicrophone(): void {
    const { visit } = this;
    visit?.dropMicrophone();
    this.closeMicrophone();
    this.set({
      errorText: visit
        ? 'Микрофон недоступен. Вы остались во встрече и можете слушать остальных. Выберите доступный микрофон в «Устройствах» и нажмите «Микрофон», чтобы снова говорить без выхода из встречи.'
        : 'Микрофон недоступен. Проверьте устройство и разрешение на микрофон, затем повторите проверку.',
    });
  }

  // Joining and leaving

  readonly joinMeeting = () =>
    this.run(async (isWanted) => {
      this.set({ statusText: 'Подключаемся к встрече…' });
      const sleep = new SleepWatch();
      // Whoever takes back their consent meanwhile stays outside.
      const unsubscribe = this.recordingNotice.state.subscribe((now, earlier) => {
        const hasChanged = now.consentGeneration !== earlier.consentGeneration;
        if (isWanted() && hasChanged && !hasConsented(now)) this.leave();
      });
      try {
        await this.join(isWanted, sleep);
      } catch (error) {
        if (!isWanted()) return;
        if (statusOf(error) === 410) this.close(ENDED);
        else this.endVisit({ statusText: '', errorText: textOf(error) });
      } finally {
        unsubscribe();
        sleep.stop();
      }
    });

  private async join(isWanted: () => boolean, sleep: SleepWatch): Promise<void> {
    const { link } = this.state.getState();
    const consent = this.recordingNotice.state;
    if (!link) return;
    if (!hasConsented(consent.getState())) {
      throw new UserError('Подтвердите согласие на запись перед входом.');
    }
    const loading = this.loadVisit();
    // Awaited below; the microphone may fail before.
    loading.catch(() => {});
    // Before joining, so that nobody waits in the meeting while the system asks for the microphone.
    await this.openChosenMicrophone(isWanted);
    const { MeetingVisit } = await loading;
    if (await this.services.isTalkingElsewhere?.()) throw new UserError(TALKING_ELSEWHERE);
    if (!isWanted()) return;
    // As the form is now: the browser may have asked about the microphone for long.
    const name = this.state.getState().displayName.trim();
    const access = await this.client.join(link, name, consent.getState().consentGeneration);
    if (!isWanted()) {
      this.client.leave(link, access.leaveToken).catch(() => {});
      return;
    }
    const visit: MeetingVisit = new MeetingVisit({
      client: this.client,
      link,
      displayName: name,
      access,
      showStatus: (statusText) => this.visit === visit && this.set({ statusText }),
      showError: (errorText) => this.visit === visit && this.set({ errorText }),
      lost: (isDismissed) => {
        if (this.visit !== visit) return;
        const reason = isDismissed ? 'Доступ к встрече завершён' : 'Соединение завершено';
        this.leave(reason, isDismissed ? reason : CONNECTION_FAILED);
      },
    });
    this.visit = visit;
    await visit.connect(async () => {
      if (sleep.hasJustWoken) throw new Error('The computer was closed while the user was joining');
      return this.openChosenMicrophone(isWanted);
    });
    if (!isWanted()) return;
    this.set({ visit, testedMicrophone: null, statusText: 'Вы во встрече' });
    const follow = ({ microphone }: MeetingVisitState) => this.rememberMicrophone(link, microphone);
    visit.state.subscribe(follow);
    follow(visit.state.getState());
  }

  /** Whoever was muted isn't heard when they come back, however they do. */
  private rememberMicrophone(link: string, microphone: MeetingVisitState['microphone']): void {
    if (microphone === 'unavailable') return;
    const isMuted = microphone === 'muted';
    this.set({ joinWithMicrophoneOff: isMuted });
    if (isMuted) writeLocalText(MUTED_KEY, link);
    else if (wasMutedIn(link)) writeLocalText(MUTED_KEY, null);
  }

  /** The user may still change their mind while they are joining. */
  private async openChosenMicrophone(isWanted: () => boolean): Promise<MeetingMicrophone | null> {
    const isOff = () => this.state.getState().joinWithMicrophoneOff;
    try {
      // The browser may ask about it for as long as its user likes.
      if (!isOff()) await Promise.race([this.openMicrophone(), until(isOff, [this.state])]);
      // By now the user may talk in another meeting, or have come back to this one.
      if (!isWanted()) return null;
      this.mayBeUnheard = false;
    } catch (error) {
      if (!isOff() && !this.mayBeUnheard) {
        this.mayBeUnheard = true;
        throw unlessPostponed(error, WITHOUT_MICROPHONE);
      }
      this.set({ joinWithMicrophoneOff: true });
    }
    if (isOff()) this.closeMicrophone();
    return this.microphone;
  }

  /** Whoever was only joining reads what has failed, if anything. */
  leave(statusText = 'Вы вышли из встречи', failure = ''): void {
    const hasLeft = this.state.getState().visit !== null;
    this.endVisit(hasLeft ? { hasLeft, statusText, errorText: '' } : { statusText: '', errorText: failure });
  }

  /** Takes effect at once, in the meeting and before it: waits neither for a running action nor for the service. */
  private endVisit(change: Partial<MeetingRoomState>): void {
    const { visit } = this;
    const { link } = this.state.getState();
    this.action = null;
    this.visit = null;
    this.closeMicrophone();
    visit?.close();
    this.set({ busy: false, panel: null, visit: null, ...change });
    // The service has sent everybody out of a meeting that has ended.
    if (!visit || !link || change.ended) return;
    this.farewell = this.client.leave(link, visit.leaveToken).catch(() => {});
  }

  async endMeetingForAll(): Promise<void> {
    const { link } = this.state.getState();
    const { signal } = this.following;
    if (!link) return;
    try {
      await this.client.end(link);
      if (!signal.aborted) this.close({ ended: true, statusText: 'Встреча завершена для всех' });
    } catch (error) {
      // It may be known already that it has ended: the answer can be late or lost.
      if (!signal.aborted) this.set({ errorText: textOf(error) });
    }
  }

  // In the meeting

  /** Muting takes effect at once. Without a microphone it opens one. */
  toggleMicrophone(): void {
    const { visit } = this;
    if (!visit) return;
    if (visit.hasMicrophone) {
      visit.toggleMute();
      return;
    }
    void this.run(async (isWanted) => {
      try {
        await visit.send(await this.openMicrophone());
        if (visit.hasMicrophone) this.set({ statusText: 'Микрофон включён' });
      } catch (cause) {
        visit.dropMicrophone();
        if (isWanted()) this.closeMicrophone();
        throw unlessPostponed(
          cause,
          'Не удалось включить микрофон. Проверьте выбранное устройство и повторите включение. Вы остались во встрече.',
        );
      }
    });
  }

  readonly toggleHand = () => this.run(async () => this.visit?.toggleHand());
  readonly resumeAudio = () => this.run(async () => this.visit?.resumeAudio());
  readonly applyOutputDevice = () => this.run(async () => this.visit?.applyOutputDevice());

  /** Switching it off takes effect at once. */
  toggleCamera(): void {
    const { visit } = this;
    if (visit?.state.getState().cameraOn) visit.stopCamera();
    else void this.run(async () => visit?.startCamera());
  }

  /** Where the application has a source picker of its own, sharing begins with that. */
  toggleScreenShare(): void {
    const { visit } = this;
    const { platform } = this.services;
    if (!visit) return;
    if (visit.state.getState().screenShareOn) {
      visit.stopScreen();
      return;
    }
    void this.run(async (isWanted) => {
      if (!platform.capabilities.displaySourcePicker) return visit.shareScreen(true);
      const screenSources = await platform.listDisplayMediaSources().catch(failScreenShare);
      if (isWanted()) this.set({ screenSources, panel: 'screen' });
    });
  }

  shareSource(sourceId: string, withSound: boolean): void {
    const { visit } = this;
    const { platform } = this.services;
    this.set({ panel: null });
    void this.run(async (isWanted) => {
      try {
        await platform.selectDisplayMediaSource(sourceId, withSound).catch(failScreenShare);
        if (isWanted()) await visit?.shareScreen(withSound);
      } finally {
        platform.selectDisplayMediaSource(null).catch(() => {});
      }
    });
  }

  // Details

  showPanel(panel: DetailsPanel | null): void {
    this.set({ panel });
  }

  readonly copyMeetingLink = () =>
    this.run(async () => {
      const { link } = this.state.getState();
      if (link) await this.services.platform.copyText(meetingUrl(link));
      this.set({ statusText: 'Ссылка скопирована' });
    });

  downloadDiagnostics(): void {
    if (!downloadMeetingDiagnostics()) this.set({ errorText: 'Диагностика встречи пока недоступна.' });
  }

  closeError(): void {
    this.set({ errorText: '' });
  }

  private set(change: Partial<MeetingRoomState>): void {
    this.state.setState(change);
  }

  /** One action at a time; another one is dropped. */
  private async run(action: (isWanted: () => boolean) => Promise<void>): Promise<void> {
    if (this.action) return;
    const running = {};
    const isWanted = () => this.action === running;
    this.action = running;
    this.set({ busy: true, errorText: '' });
    try {
      await action(isWanted);
    } catch (error) {
      if (isWanted()) this.set({ errorText: textOf(error) });
    }
    if (!isWanted()) return;
    this.action = null;
    this.set({ busy: false });
  }

  private storedLink(): string | null {
    const { storageKey } = this.services;
    try {
      return storageKey ? parseMeetingLink(sessionStorage.getItem(storageKey) ?? '') : null;
    } catch {
      return null;
    }
  }

  private storeLink(url: string | null): void {
    const { storageKey } = this.services;
    if (!storageKey) return;
    try {
      if (url) sessionStorage.setItem(storageKey, url);
      else sessionStorage.removeItem(storageKey);
    } catch {
      // Then the link has to be copied before the dialog is closed.
    }
  }
}

/** Also in another window. */
const wasMutedIn = (link: string): boolean => readLocalText(MUTED_KEY) === link;

/** Whoever wants to be asked about the microphone later has nothing to repair. */
const unlessPostponed = (cause: unknown, text: string): unknown =>
  cause instanceof MicrophonePostponedError ? cause : new UserError(text, { cause });

function textOf(error: unknown): string {
  if (error instanceof UserError || error instanceof MicrophonePostponedError) return error.message;
  console.error('[meetings]', error);
  return CONNECTION_FAILED;
}
