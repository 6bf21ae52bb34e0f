import { MEETINGS_WEB_ORIGIN } from '@nadri/shared/configuration';
import { parseMeetingLink } from '@nadri/shared/links/meeting-link';
import { createStore } from 'zustand/vanilla';
import { MicrophonePostponedError } from '../audio/microphone';
import { beforeClosing } from '../core/closing';
import { SleepWatch } from '../core/sleep-watch';
import { UserError } from '../core/user-error';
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
      leave();
      this.forgetMeeting();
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
      const link = new URL(url).pathname.split('/').at(-1)!;
      if (!isWanted()) return;
      this.storeLink(url);
      this.open(link);
      this.set({ expiresAt, isHost: true });
    });

  openMeetingLink(text: string): void {
    const link = parseMeetingLink(text);
    if (link) this.open(link);
    else this.set({ errorText: `Вставьте ссылку вида ${MEETINGS_WEB_ORIGIN}/m/…` });
  }

  startNewMeeting(): void {
    this.storeLink(null);
    this.forgetMeeting();
  }

  private forgetMeeting(): void {
    this.following.abort();
    this.set(NO_MEETING);
  }

  private open(link: string): void {
    this.following.abort();
    this.following = new AbortController();
    const { signal } = this.following;
    this.set({ ...NO_MEETING, link, joinWithMicrophoneOff: wasMutedIn(link) });
    void poll(() => this.readStatus(link, signal), STATUS_INTERVAL_MS, signal);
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
    const isFirst = this.state.getState().expiresAt === null;
    try {
      const { expiresAt } = await this.client.status(link);
      if (signal.aborted) return;
      this.set({
        expiresAt,
        ...(isFirst && !this.visit && { statusText: 'Встреча открыта', errorText: '' }),
      });
    } catch (error) {
      if (signal.aborted) return;
      const status = statusOf(error);
      if (status === 410) this.end('Встреча завершена');
      else if (status === 404 && !this.visit) this.stopFollowing({ unavailable: true });
      else if (isFirst && !this.visit) this.set({ errorText: textOf(error) });
    }
  }

  /** Leaves the meeting as well; the service has ended it already. */
  private end(statusText: string): void {
    this.stopFollowing({ ended: true });
    this.leave();
    this.set({ statusText });
  }

  private stopFollowing(change: Partial<MeetingRoomState>): void {
    this.following.abort();
    this.set({ errorText: '', ...change });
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
        if (!isWanted() || now.consentGeneration === earlier.consentGeneration || hasConsented(now)) return;
        this.leave();
        this.set({ statusText: '' });
      });
      try {
        await this.join(isWanted, sleep);
      } catch (error) {
        if (!isWanted()) return;
        this.endVisit();
        if (statusOf(error) === 410) return this.end('Встреча завершена');
        this.set({ statusText: '' });
        throw error;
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
    await this.openChosenMicrophone();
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
        const isJoining = this.state.getState().visit === null;
        const reason = isDismissed ? 'Доступ к встрече завершён' : 'Соединение завершено';
        this.leave(reason);
        if (isJoining) this.set({ statusText: '', errorText: isDismissed ? reason : CONNECTION_FAILED });
      },
    });
    this.visit = visit;
    await visit.connect(async () => {
      if (sleep.hasJustWoken) throw new Error('The computer was closed while the user was joining');
      return this.openChosenMicrophone();
    });
    if (this.visit !== visit) return;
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
    if (isMuted) storeMuted(link);
    else if (wasMutedIn(link)) storeMuted(null);
  }

  /** The user may still change their mind while they are joining. */
  private async openChosenMicrophone(): Promise<MeetingMicrophone | null> {
    const isOff = () => this.state.getState().joinWithMicrophoneOff;
    try {
      if (!isOff()) await this.orSwitchedOff(this.openMicrophone());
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

  /** The browser may ask about the microphone for as long as its user likes. */
  private async orSwitchedOff(opening: Promise<unknown>): Promise<void> {
    let stop = () => {};
    const switchedOff = new Promise<void>((resolve) => {
      stop = this.state.subscribe(({ joinWithMicrophoneOff }) => joinWithMicrophoneOff && resolve());
    });
    await Promise.race([opening, switchedOff]).finally(stop);
  }

  /** Takes effect at once: waits neither for a running action nor for the service. */
  leave(statusText = 'Вы вышли из встречи'): void {
    const hasLeft = this.state.getState().visit !== null;
    this.action = null;
    this.endVisit();
    this.set({ busy: false, panel: null, ...(hasLeft && { hasLeft, statusText, errorText: '' }) });
  }

  private endVisit(): void {
    const { visit } = this;
    const { link, ended } = this.state.getState();
    this.visit = null;
    visit?.close();
    this.closeMicrophone();
    this.set({ visit: null });
    if (!visit || !link || ended) return;
    this.farewell = this.client.leave(link, visit.leaveToken).catch(() => {});
  }

  async endMeetingForAll(): Promise<void> {
    const { link } = this.state.getState();
    if (!link) return;
    const isCurrent = () => {
      const state = this.state.getState();
      // It may be known already that it has ended: the answer can be late or lost.
      return state.link === link && !state.ended;
    };
    try {
      await this.client.end(link);
      if (isCurrent()) this.end('Встреча завершена для всех');
    } catch (error) {
      if (isCurrent()) this.set({ errorText: textOf(error) });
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
        if (this.visit === visit) this.set({ statusText: 'Микрофон включён' });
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
function wasMutedIn(link: string): boolean {
  try {
    return localStorage.getItem(MUTED_KEY) === link;
  } catch {
    return false;
  }
}

function storeMuted(link: string | null): void {
  try {
    if (link) localStorage.setItem(MUTED_KEY, link);
    else localStorage.removeItem(MUTED_KEY);
  } catch {
    // Then it is remembered until the user opens a meeting again.
  }
}

/** Whoever wants to be asked about the microphone later has nothing to repair. */
const unlessPostponed = (cause: unknown, text: string): unknown =>
  cause instanceof MicrophonePostponedError ? cause : new UserError(text, { cause });

function textOf(error: unknown): string {
  if (error instanceof UserError || error instanceof MicrophonePostponedError) return error.message;
  console.error('[meetings]', error);
  return CONNECTION_FAILED;
}
