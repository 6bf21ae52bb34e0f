/*
 * Keeps one observable state on installation, connection and updates, and drives both the install
 * prompt and the change to a newer service worker. `start()` attaches the browser listeners and
 * registers the worker; from then on `watchForUpdates` calls `updateOffer`, which turns a waiting
 * worker into an offer. `update()` sends that worker a message and waits for `controllerchange`,
 * where `handleNewVersion` reloads the page or postpones this. What `setBusy` collects stands in
 * the way of a reload, and everything except writing also in the way of an installation.
 */
import { createStore } from 'zustand/vanilla';
import { type InstallHelp, installHelpKind, isStandaloneDisplay } from './install-help';
import { watchForUpdates } from './update-watch';

export interface WebAppState {
  /** The page runs as an installed application. */
  readonly standalone: boolean;
  /** The browser lets the page ask whether to install it. */
  readonly canPrompt: boolean;
  /**
   * Null until `start()` has looked at the navigator.
   */
  readonly installHelp: InstallHelp | null;
  /**
   * Known only from events in this page's life: an accepted prompt or `appinstalled`. A reload
   * begins with false again.
   */
  readonly installed: boolean;
  readonly promotionDismissed: boolean;
  /** Something is in progress that a reload would destroy. */
  readonly busy: boolean;
  /** Busy with more than writing, which begins and ends with each key. */
  readonly occupied: boolean;
  /**
   * A worker waits behind the one in control, or the new one is already active and only the reload
   * is left.
   */
  readonly updateAvailable: boolean;
  /**
   * From the message to the waiting worker until the reload, its postponement or the time limit.
   */
  readonly updating: boolean;
  readonly offline: boolean;
  /**
   * Also carries `READY`, which asks for a restart and reports no failure.
   */
  readonly error: string | null;
}

interface InstallPromptEvent extends Event {
  prompt(): Promise<void>;
  readonly userChoice: Promise<{ outcome: 'accepted' | 'dismissed' }>;
}

/** The one who holds the page for unsaved texts. */
export const WRITING = 'writing';

/**
 * After this time `update()` stops waiting and gives the button back.
 */
const ACTIVATION_LIMIT_MS = 15_000;
/**
 * `setBusy` recognises this very text in the state and takes it away when the obstacle is gone.
 */
const BUSY =
  'Завершите звонок, голосовую сессию, запись или отправку и сохраните черновик перед обновлением.';
const READY = 'Версия готова. Завершите текущие действия и нажмите «Перезапустить».';

/** Going back once too often would end a call. */
const askBeforeLeaving = (event: BeforeUnloadEvent) => event.preventDefault();

/** Installs the pages as an application and replaces them with a newer version when the user says so. */
export class WebAppController {
  readonly state = createStore<WebAppState>(() => ({
    standalone: false,
    canPrompt: false,
    installHelp: null,
    installed: false,
    promotionDismissed: false,
    busy: false,
    occupied: false,
    updateAvailable: false,
    updating: false,
    offline: false,
    error: null,
  }));
  private started = false;
  private promptEvent: InstallPromptEvent | null = null;
  private registration: ServiceWorkerRegistration | null = null;
  /**
   * A set, so a holder that reports itself busy twice is released by a single false.
   */
  private readonly busy = new Set<string>();
  /** "late": the user has been told that it didn't work, and may do something else by now. */
  private activation: 'requested' | 'late' | null = null;
  /** The new version is active and only waits for the reload. */
  private reloadReady = false;
  private reloaded = false;

  /**
   * A second call does nothing; otherwise every listener would be attached twice.
   */
  start(): void {
    if (this.started) return;
    this.started = true;
    this.state.setState({ installHelp: installHelpKind(navigator) });
    this.updateDisplay();
    matchMedia('(display-mode: standalone)').addEventListener('change', this.updateDisplay);
    window.addEventListener('online', this.updateDisplay);
    window.addEventListener('offline', this.updateDisplay);
    document.addEventListener('visibilitychange', this.updateDisplay);
    window.addEventListener('beforeinstallprompt', (event) => {
      // Holds back the browser's own offer, so that `install()` can show it when the user asks.
      event.preventDefault();
      const { standalone, installed } = this.state.getState();
      if (standalone || installed) return;
      this.promptEvent = event as InstallPromptEvent;
      this.state.setState({ canPrompt: true });
    });
    window.addEventListener('appinstalled', () => {
      this.promptEvent = null;
      this.state.setState({ promotionDismissed: true, canPrompt: false, installed: true });
      this.updateDisplay();
    });
    if (navigator.serviceWorker && isSecureContext) void this.register(navigator.serviceWorker);
  }

  /**
   * An arrow function, because it is handed to `addEventListener` without its object.
   */
  private readonly updateDisplay = (): void => {
    const standalone = isStandaloneDisplay();
    document.documentElement.dataset['displayMode'] = standalone ? 'standalone' : 'browser';
    this.state.setState({ standalone, offline: !navigator.onLine });
  };

  private async register(workers: ServiceWorkerContainer): Promise<void> {
    // Attached before the registration, so that no change of the controller is missed.
    workers.addEventListener('controllerchange', this.handleNewVersion);
    const register = async () => {
      // The field is renewed at each registration, also when `watchForUpdates` registers again;
      // `updateOffer` and `update` would otherwise look at a forgotten one. With 'none' the
      // browser's HTTP cache is not asked for the worker's script.
      this.registration = await workers.register('/sw.js', { scope: '/', updateViaCache: 'none' });
      return this.registration;
    };
    try {
      // Only a failure of the first registration ends in the catch below; later ones are retried
      // by the watcher.
      watchForUpdates(await register(), register, this.updateOffer);
    } catch (error) {
      console.warn('[web app] no service worker', error);
      this.state.setState({
        error: 'Не удалось подготовить офлайн-режим. Попробуйте открыть Nadri позже.',
      });
    }
  }

  private readonly updateOffer = (): void => {
    // Without a controller the waiting worker is the first one, and there is nothing older to
    // replace.
    const isWaiting = !!this.registration?.waiting && !!navigator.serviceWorker.controller;
    const updateAvailable = isWaiting || this.reloadReady;
    // The watcher calls at least once a minute, and subscribers should hear only of changes.
    if (updateAvailable !== this.state.getState().updateAvailable) this.state.setState({ updateAvailable });
  };

  private readonly handleNewVersion = (): void => {
    if (!this.activation) {
      // Another tab has asked for it; this one goes on as it is.
      this.updateOffer();
      return;
    }
    // Asked again, since a call may have begun after `update()` found the page idle. Then, as
    // after the time limit, the user decides when to reload.
    if (this.activation === 'requested' && !this.busy.size) {
      this.reload();
      return;
    }
    this.activation = null;
    this.reloadReady = true;
    this.state.setState({ updating: false, updateAvailable: true, error: READY });
  };

  private reload(): void {
    if (this.reloaded) return;
    this.reloaded = true;
    location.reload();
  }

  /** Each holder says for itself whether it is busy. */
  setBusy(holder: string, isBusy: boolean): void {
    if (isBusy) this.busy.add(holder);
    else this.busy.delete(holder);
    const busy = this.busy.size > 0;
    // With only 'writing' in the set the page is busy but not occupied; a second holder makes it
    // occupied while `busy` stays true. So `occupied` is stored before the early return below.
    const occupied = [...this.busy].some((each) => each !== WRITING);
    const { busy: wasBusy, error, ...state } = this.state.getState();
    if (occupied !== state.occupied) this.state.setState({ occupied });
    if (busy === wasBusy) return;
    this.state.setState({ busy, error: error === BUSY ? null : error });
    // Added and removed only when `busy` turns, and by the same function, without which the
    // removal would have no effect.
    if (busy) window.addEventListener('beforeunload', askBeforeLeaving);
    else window.removeEventListener('beforeunload', askBeforeLeaving);
  }

  readonly dismissPromotion = (): void => this.state.setState({ promotionDismissed: true });

  readonly install = async (): Promise<void> => {
    const { promptEvent } = this;
    const { standalone, installed, occupied } = this.state.getState();
    if (!promptEvent || standalone || installed || occupied) return;
    // An event can prompt only once. Cleared before the first await, it also turns a second click
    // into nothing.
    this.promptEvent = null;
    this.state.setState({ canPrompt: false, error: null });
    try {
      await promptEvent.prompt();
      if ((await promptEvent.userChoice).outcome === 'accepted') this.state.setState({ installed: true });
    } catch {
      this.state.setState({ error: 'Установка недоступна. Используйте меню браузера.' });
    }
  };

  readonly update = (): void => {
    if (this.state.getState().updating) return;
    // Comes before the check of `reloadReady`, so a postponed reload waits for the end of the
    // activity too.
    if (this.busy.size) {
      this.state.setState({ error: BUSY });
      return;
    }
    if (this.reloadReady) {
      this.reload();
      return;
    }
    const waiting = this.registration?.waiting;
    if (!waiting) return;
    // Tells `handleNewVersion` that the coming change was asked for here and not in another tab.
    this.activation = 'requested';
    this.state.setState({ updating: true, error: null });
    waiting.postMessage({ type: 'NADRI_ACTIVATE' });
    setTimeout(() => {
      if (this.reloaded || this.reloadReady) return;
      this.activation = 'late';
      this.state.setState({
        updating: false,
        error: 'Обновление не завершилось. Повторите после восстановления связи.',
      });
    }, ACTIVATION_LIMIT_MS);
  };
}
