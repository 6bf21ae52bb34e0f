/*
 * Keeps a store with the other participants of one chat and the state of their codes, and carries
 * out what the user decides about them. Start begins the loads: one at once, then by timer, on
 * return to the page and on a change of contacts; load lets one run at a time and read puts the
 * answer into the store. The user's actions go through act, which holds back new loads while it
 * runs and reads the list itself to learn the outcome. Generation ties these together: a read
 * whose number is no longer current changes nothing.
 */
import { isGroupMaterialPending } from '@nadri/shared/e2ee/enrollment-error';
import { createStore } from 'zustand/vanilla';
import type { PageSignals } from '../core/page-signals';
import { verificationBinding } from '../e2ee/contact-code-status';
import type { ContactState } from '../e2ee/groups/rosters';
import type { ProtectedChats } from '../e2ee/protected-chats';
import { errorText } from '../e2ee/transport-errors';

const REFRESH_MS = 30_000;

const LOAD_FAILED = 'Не удалось обновить данные. Подтверждение недоступно; повторите проверку.';

export interface ChatProtectionState {
  /** Everybody else who can read the chat. */
  readonly contacts: readonly ContactState[];
  /** Until the first load has ended. */
  readonly loading: boolean;
  readonly refreshing: boolean;
  readonly loadError: string;
  readonly actionBusy: boolean;
  /** The code that the user has ticked as compared; empty for none. */
  readonly comparedBinding: string;
  /** The code whose risk the user has accepted; empty for none. */
  readonly riskBinding: string;
  readonly notice: string;
}

export interface ChatProtectionServices {
  readonly chatId: string;
  readonly protectedChats: Pick<
    ProtectedChats,
    'contactStates' | 'verifyContact' | 'approveGroupReset' | 'continueUnverified'
  >;
  readonly signals: PageSignals;
  quiet(isOver: () => boolean): Promise<void>;
  onContactsChanged(listener: () => void): () => void;
}

interface Action {
  contact: ContactState;
  run: () => Promise<unknown>;
  /** Whether the contact has what was asked for, although the response was lost. */
  hasArrived: (now: ContactState) => boolean;
  done: string;
  failed: string;
  /** What the outcome leaves out of date. */
  after?: (succeeded: boolean) => Partial<ChatProtectionState>;
}

/** The codes of a chat's participants: whether they have been compared, and whether they have changed since. */
export class ChatProtection {
  readonly state = createStore<ChatProtectionState>(() => ({
    contacts: [],
    loading: true,
    refreshing: false,
    loadError: '',
    actionBusy: false,
    comparedBinding: '',
    riskBinding: '',
    notice: '',
  }));
  /**
   * Starts true, so nothing is written to the store before start or after its stop function has
   * run.
   */
  private isOver = true;
  private isOpen = false;
  private isLoading = false;
  /**
   * Asks for one more load after the current load or action, however many requests came in
   * meanwhile.
   */
  private rerunQueued = false;
  /** Rises when the result of a load under way is out of date. */
  private generation = 0;

  /** Of all contacts: notices are about them. */
  private keys = '';

  constructor(private readonly services: ChatProtectionServices) {}

  start(): () => void {
    const { signals, onContactsChanged } = this.services;
    this.isOver = false;
    const timer = setInterval(() => {
      if (!signals.isHidden()) void this.load(false);
    }, REFRESH_MS);
    const stops = [
      signals.onReturn(() => {
        if (!signals.isHidden()) void this.load(true);
      }),
      onContactsChanged(() => {
        // Must rise before load is called: a forced load reaches read without a pause, and read
        // notes the generation at once. Raised afterwards, it would make the new answer count as
        // out of date.
        this.generation += 1;
        this.change({ contacts: [], comparedBinding: '', riskBinding: '' });
        void this.load(true);
      }),
    ];
    void this.load(false);
    return () => {
      this.isOver = true;
      clearInterval(timer);
      for (const stop of stops) stop();
    };
  }

  private change(change: Partial<ChatProtectionState>): void {
    if (!this.isOver) this.state.setState(change);
  }

  setOpen(isOpen: boolean): void {
    this.isOpen = isOpen;
    this.forget();
    const { loading, loadError } = this.state.getState();
    if (isOpen && (loading || loadError)) void this.load(true);
  }

  /** Ticks belong to the code that is on the screen. */
  forget(): void {
    this.change({ comparedBinding: '', riskBinding: '', notice: '' });
  }

  compare(comparedBinding: string): void {
    this.change({ comparedBinding });
  }

  acceptRisk(riskBinding: string): void {
    this.change({ riskBinding });
  }

  notify(notice: string): void {
    this.change({ notice });
  }

  /** Unless forced, lets the user's own work go first. */
  async load(isForced: boolean): Promise<void> {
    if (this.isLoading || this.state.getState().actionBusy) {
      // During a load only a forced request is queued, as the timer's would repeat what is under
      // way; during an action alone either kind is queued.
      this.rerunQueued ||= isForced || !this.isLoading;
      return;
    }
    this.isLoading = true;
    this.change({ refreshing: true });
    if (!isForced) {
      const mustNotWait = () => this.isOver || this.isOpen || this.rerunQueued;
      await this.services.quiet(mustNotWait);
      // The read below starts after everything that was queued during the wait, so it answers
      // those requests too and no second load is needed.
      this.rerunQueued = false;
    }
    await this.read();
    // Must be cleared before the rerun, or the inner call would only queue itself.
    this.isLoading = false;
    this.change({ loading: false, refreshing: false });
    if (this.rerunQueued && !this.isOver && !this.state.getState().actionBusy) {
      this.rerunQueued = false;
      await this.load(true);
    }
  }

  /** False when the request failed or its response came too late. */
  private async read(): Promise<boolean> {
    const { chatId, protectedChats } = this.services;
    const { generation } = this;
    const isWanted = () => !this.isOver && generation === this.generation;
    try {
      const contacts = await protectedChats.contactStates(chatId, () => !this.isOver);
      if (!isWanted()) return false;
      this.change({ contacts, loadError: '' });
      // Status is left out: going from unverified to verified gives [["boris","keys"]] both times
      // and the notice stays, while payload 'new' gives another string and clears it.
      const keys = JSON.stringify(contacts.map(({ targetUserId, payload }) => [targetUserId, payload]));
      if (keys !== this.keys) this.change({ notice: '' });
      this.keys = keys;
      this.dropOldBindings(contacts);
      return true;
    } catch (error) {
      if (isWanted()) {
        // Repeating is of no use before all participants have been in the application.
        const loadError = isGroupMaterialPending(error) ? errorText(error) : LOAD_FAILED;
        this.change({ contacts: [], comparedBinding: '', riskBinding: '', loadError });
      }
      return false;
    }
  }

  private dropOldBindings(contacts: readonly ContactState[]): void {
    const { comparedBinding, riskBinding } = this.state.getState();
    // A tick survives a refresh only if a contact in the new list still yields the same binding.
    const current = new Set(contacts.map(verificationBinding));
    if (!current.has(comparedBinding)) this.change({ comparedBinding: '' });
    if (!current.has(riskBinding)) this.change({ riskBinding: '' });
  }

  markVerified(contact: ContactState): Promise<void> {
    const { comparedBinding, refreshing, loadError } = this.state.getState();
    const { targetUserId, payload, revision } = contact;
    // The binding is worked out again from the contact passed in, so a contact whose keys have
    // changed since the tick does not match and nothing is sent.
    const isCompared = comparedBinding && comparedBinding === verificationBinding(contact);
    if (!payload || !isCompared || refreshing || loadError) return Promise.resolve();
    const { chatId, protectedChats } = this.services;
    return this.act({
      contact,
      run: () => protectedChats.verifyContact(chatId, targetUserId, payload, revision),
      hasArrived: ({ status }) => status === 'verified',
      done: 'Сверка кода сохранена для ваших устройств.',
      failed: 'Данные могли измениться. Повторите сверку кода.',
      // The tick is used up either way; after a failure the contacts go too, until the load that
      // act then starts brings them back.
      after: (succeeded) => ({ comparedBinding: '', ...(!succeeded && { contacts: [] }) }),
    });
  }

  approveReset(contact: ContactState): Promise<void> {
    const { chatId, protectedChats } = this.services;
    return this.act({
      contact,
      run: () => protectedChats.approveGroupReset(chatId, contact.targetUserId),
      hasArrived: ({ groupAdmitted }) => !!groupAdmitted,
      done: 'Новые ключи подключены к этому чату. Личные отметки остальных участников не изменены.',
      failed:
        'Подключение не подтверждено. Проверьте права и текущие ключи; можно повторить без сброса аккаунта.',
    });
  }

  acceptUnverified(contact: ContactState): Promise<void> {
    const { riskBinding, refreshing } = this.state.getState();
    const { targetUserId, payload } = contact;
    const isAccepted = riskBinding && riskBinding === verificationBinding(contact);
    if (!payload || !isAccepted || refreshing) return Promise.resolve();
    const { chatId, protectedChats } = this.services;
    return this.act({
      contact,
      run: () => protectedChats.continueUnverified(chatId, targetUserId, payload),
      hasArrived: ({ status }) => status !== 'changed',
      done: 'Можно продолжить без отметки сверки. Нажмите «Повторить» у неотправленного сообщения.',
      failed: 'Данные изменились. Обновите их и повторите независимую сверку.',
      after: () => ({ riskBinding: '' }),
    });
  }

  private async act({ contact, run, hasArrived, done, failed, after }: Action): Promise<void> {
    if (this.state.getState().actionBusy) return;
    // Discards the answer of a read already under way, which may show the contact as it was before
    // the action.
    this.generation += 1;
    this.change({ actionBusy: true });
    const isConfirmed = await run().then(
      () => true,
      () => false,
    );
    // What the service has taken is saved, whether the list can be read again now or not.
    this.generation += 1;
    // Calls read directly because load refuses while actionBusy is set. The generation has risen a
    // second time since a load that was waiting in quiet may have started its read during run, too
    // early to show the result.
    const isFresh = await this.read();
    const now = this.state
      .getState()
      .contacts.find(({ targetUserId }) => targetUserId === contact.targetUserId);
    // A lost response still counts as success if the fresh list shows the same payload and
    // hasArrived agrees. Without isFresh, now could be the entry from before the action.
    const succeeded = isConfirmed || (isFresh && !!now && now.payload === contact.payload && hasArrived(now));
    this.change({ ...after?.(succeeded), notice: succeeded ? done : failed, actionBusy: false });
    const mustRerun = !isFresh || !succeeded;
    // A fresh read with success has answered whatever was queued; otherwise the forced load below
    // does.
    this.rerunQueued = false;
    if (mustRerun && !this.isOver) await this.load(true);
  }
}
