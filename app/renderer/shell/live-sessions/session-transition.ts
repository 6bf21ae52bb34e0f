/*
 * Holds the rules and helpers for switching between a voice channel and a direct call: the
 * question for each scenario, the user's stored wish not to be asked, and which session is active.
 * Preferences are kept per account in localStorage, and any trouble with storage leads back to
 * asking. waitUntil lets a switch poll until the old session has ended, within a time limit and
 * under an abort signal.
 */
import { UserError } from '../../core/user-error';

/**
 * The keys are the source of the SessionTransitionScenario type, so a new scenario starts with its
 * text here.
 */
export const sessionTransitionTexts = {
  accept_call_from_voice_channel:
    'Если вы примете звонок, то покинете текущий голосовой канал. Принять звонок?',
  start_call_from_voice_channel:
    'Если вы начнёте голосовой вызов, то будете отключены от текущего голосового канала. Начать вызов?',
  join_voice_channel_from_call:
    'Если вы присоединитесь к голосовому каналу, текущий звонок будет прерван. Присоединиться к каналу?',
  transfer_voice_device:
    'Вы уже подключены к голосовому каналу на другом устройстве. Если продолжить, то устройство будет отключено, а голосовое подключение перенесено сюда.',
};

export type SessionTransitionScenario = keyof typeof sessionTransitionTexts;

/** Moving from another device always needs a confirmation. */
export type RememberedScenario = Exclude<SessionTransitionScenario, 'transfer_voice_device'>;

/** True: the user does not want to be asked again. */
export type TransitionPreferences = Record<RememberedScenario, boolean>;

export const defaultTransitionPreferences: TransitionPreferences = {
  accept_call_from_voice_channel: false,
  start_call_from_voice_channel: false,
  join_voice_channel_from_call: false,
};

/**
 * Has no scenario, so the store must be replaced with it rather than merged; a merge would leave
 * the last scenario in place.
 */
export const IDLE_TRANSITION_STATE = { phase: 'idle', prompted: false } as const;

type PreferencesStorage = Pick<Storage, 'getItem' | 'setItem'>;

export function transitionPreferencesKey(accountId: string): string {
  // Encoding keeps separators in an id out of the key: `a/b:c` becomes `a%2Fb%3Ac`.
  return `nadri.voice-session-transitions.v1:${encodeURIComponent(accountId)}`;
}

export function transitionPreferencesStorage(): PreferencesStorage | undefined {
  try {
    // The mere access can throw where the browser blocks storage, hence the try around a plain
    // read.
    return globalThis.localStorage;
  } catch {
    return undefined;
  }
}

/** Only a stored `true` counts; unreadable preferences mean that the user is asked. */
export function readTransitionPreferences(
  accountId: string | null | undefined,
  storage = transitionPreferencesStorage(),
): TransitionPreferences {
  // A copy, so that a caller who changes the result doesn't change the shared defaults.
  if (!accountId || !storage) return { ...defaultTransitionPreferences };
  try {
    const stored = JSON.parse(storage.getItem(transitionPreferencesKey(accountId)) ?? '{}');
    return {
      accept_call_from_voice_channel: stored.accept_call_from_voice_channel === true,
      start_call_from_voice_channel: stored.start_call_from_voice_channel === true,
      join_voice_channel_from_call: stored.join_voice_channel_from_call === true,
    };
  } catch {
    return { ...defaultTransitionPreferences };
  }
}

export function rememberTransitionChoice(
  accountId: string | null | undefined,
  scenario: RememberedScenario,
  storage = transitionPreferencesStorage(),
): void {
  if (!accountId || !storage) return;
  // Reads the stored choices first, because the whole record is written back and the other
  // scenarios would otherwise be lost.
  const preferences = { ...readTransitionPreferences(accountId, storage), [scenario]: true };
  try {
    storage.setItem(transitionPreferencesKey(accountId), JSON.stringify(preferences));
  } catch {
    // The user will be asked again.
  }
}

export type ActiveSessionKind = 'voice-channel' | 'direct-call';

/**
 * An incoming call is left out: while it rings it doesn't count as a session that a switch would
 * have to end.
 */
const ACTIVE_CALL_STATUSES = ['outgoing', 'connecting', 'connected', 'reconnecting'];

export function resolveActiveSessionKind(state: {
  voiceJoined: boolean;
  directCallStatus: string;
}): ActiveSessionKind | null {
  // The voice channel wins when both are present.
  if (state.voiceJoined) return 'voice-channel';
  return ACTIVE_CALL_STATUSES.includes(state.directCallStatus) ? 'direct-call' : null;
}

interface Diagnosable {
  transitionDiagnostics(): unknown;
}

export function logTransitionDecision(
  scenario: SessionTransitionScenario,
  directCall: Diagnosable,
  voiceChannel: Diagnosable | undefined,
  coordinator: { readonly diagnostics: unknown },
  decision: Record<string, unknown>,
): void {
  // JSON.stringify throws on circular data, so whatever the diagnostics return must be plain.
  const record = {
    scenario,
    directCall: directCall.transitionDiagnostics(),
    voiceChannel: voiceChannel?.transitionDiagnostics() ?? null,
    transitionCoordinator: coordinator.diagnostics,
    decision,
  };
  console.info(`[voice-session-transition-decision] ${JSON.stringify(record)}`);
}

const CHECK_INTERVAL_MS = 25;

/** Ends quietly when cancelled: callers check the signal before they go on. */
export async function waitUntil(
  condition: () => boolean,
  signal: AbortSignal,
  timeLimitMs: number,
): Promise<void> {
  const deadline = Date.now() + timeLimitMs;
  // The condition comes before the signal and the deadline, so one that already holds returns
  // without a pause. With a limit of 5000 and checks on time, the one at 5000 still waits and the
  // one at 5025 throws.
  while (!condition()) {
    if (signal.aborted) return;
    if (Date.now() > deadline) throw new UserError('Не удалось полностью покинуть голосовой канал');
    await new Promise((resolve) => setTimeout(resolve, CHECK_INTERVAL_MS));
  }
}
