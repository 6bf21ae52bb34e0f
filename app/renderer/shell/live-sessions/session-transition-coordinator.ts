import { createStore } from 'zustand/vanilla';
import { IDLE_TRANSITION_STATE, type SessionTransitionScenario } from './session-transition';

export interface SessionTransitionState {
  readonly phase: 'idle' | 'confirming' | 'running';
  readonly scenario?: SessionTransitionScenario;
  /** The user was asked first. */
  readonly prompted: boolean;
}

/** Whether the question still makes sense: the switch is pointless by now, free of any conflict, or not. */
export type Outlook = 'pointless' | 'free' | 'conflict';

export interface SessionTransitionRequest {
  readonly scenario: SessionTransitionScenario;
  /** Whether the user is asked first. */
  readonly confirm: boolean;
  outlook(): Outlook;
  run(signal: AbortSignal): Promise<void>;
  onConfirmed?(remember: boolean): void;
}

interface ActiveRequest {
  readonly request: SessionTransitionRequest;
  readonly cancellation: AbortController;
  resolve(isDone: boolean): void;
  reject(error: unknown): void;
}

/** Switches from one live session to another: one switch at a time, and a second one is refused. */
export class SessionTransitionCoordinator {
  readonly state = createStore<SessionTransitionState>(() => IDLE_TRANSITION_STATE);
  private active: ActiveRequest | null = null;

  get busy(): boolean {
    return this.active !== null;
  }

  get diagnostics(): SessionTransitionState {
    return this.state.getState();
  }

  /** Resolves with false when the switch was refused or cancelled; rejects when it failed. */
  request(request: SessionTransitionRequest): Promise<boolean> {
    if (this.active) return Promise.resolve(false);
    return new Promise((resolve, reject) => {
      const active = { request, cancellation: new AbortController(), resolve, reject };
      this.active = active;
      if (request.confirm) this.enter('confirming', request);
      else void this.run(active);
    });
  }

  /** Resolves when the switch has ended, however it ended. */
  async confirm(remember: boolean): Promise<void> {
    const { active } = this;
    if (!active || this.state.getState().phase !== 'confirming') return;
    active.request.onConfirmed?.(remember);
    await this.run(active);
  }

  /** Answers the question by itself once there is nothing to ask any more. */
  reconsider(): void {
    if (this.state.getState().phase !== 'confirming') return;
    const outlook = this.active?.request.outlook();
    if (outlook === 'pointless') this.cancelPending();
    else if (outlook === 'free') void this.confirm(false);
  }

  cancelPending(): void {
    if (this.state.getState().phase !== 'confirming') return;
    this.active?.resolve(false);
    this.rest();
  }

  /** A running switch stops at its next check of the signal; until then no other one can begin. */
  cancelAll(): void {
    this.cancelPending();
    this.active?.cancellation.abort();
    this.active?.resolve(false);
  }

  private async run(active: ActiveRequest): Promise<void> {
    const { request, cancellation } = active;
    this.enter('running', request);
    try {
      await request.run(cancellation.signal);
      active.resolve(true);
    } catch (error) {
      active.reject(error);
    } finally {
      this.rest();
    }
  }

  private enter(phase: 'confirming' | 'running', { scenario, confirm }: SessionTransitionRequest): void {
    this.state.setState({ phase, scenario, prompted: confirm });
  }

  private rest(): void {
    this.active = null;
    this.state.setState(IDLE_TRANSITION_STATE, true);
  }
}
