/*
 * Gives components read access to the user's voice connection and works out what a channel's join
 * button shows. The provider of VoiceControlsContext supplies the stores and actions, and the
 * hooks subscribe to single values of them. The button's rules sit in joinButtonState, a pure
 * function that can be tested without React, while useJoinButton feeds it live state.
 */
import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import type { StoreApi } from 'zustand/vanilla';

/**
 * Leaves out setState, so readers can subscribe to a store but can change it only through the
 * actions in VoiceControls.
 */
type ReadStore<State> = Pick<StoreApi<State>, 'getState' | 'getInitialState' | 'subscribe'>;

/** The user's own place in the voice channels. */
export interface VoicePlaceState {
  readonly status: 'idle' | 'connecting' | 'connected' | 'reconnecting' | 'disconnecting' | 'failed';
  readonly desired: { readonly kind: 'idle' } | { readonly kind: 'joined'; readonly channelId: string };
  readonly connection: { readonly channelId: string } | null;
  readonly muted: boolean;
  readonly deafened: boolean;
  readonly serverMuted: boolean;
  readonly transmitting: boolean;
  /** How the user hears other people. */
  readonly participantAudio: Readonly<Record<string, { readonly volume: number; readonly muted: boolean }>>;
  readonly deviceWarning: 'check-devices' | null;
  readonly error: string | null;
}

export interface VoiceLevels {
  readonly speakingUserIds: readonly string[];
  /** From 0 to 1, by user id. Changes twenty times a second. */
  readonly audioLevels: Readonly<Record<string, number>>;
}

/** What rows and menus need of the voice connection. */
export interface VoiceControls {
  readonly state: ReadStore<VoicePlaceState>;
  readonly levels: ReadStore<VoiceLevels>;
  /** While it isn't idle, the user is joining a channel or is being asked about it. */
  readonly transition: ReadStore<{ readonly phase: 'idle' | 'confirming' | 'running' }>;
  leave(): void;
  setParticipantVolume(userId: string, volume: number): void;
  setParticipantMuted(userId: string, muted: boolean): void;
  /** Joins the channel and shows this person's screen. */
  watch(channel: { readonly communityId: string; readonly id: string }, userId: string): void;
}

/**
 * Null marks a missing provider, which useVoiceControls turns into an error.
 */
export const VoiceControlsContext = createContext<VoiceControls | null>(null);

export function useVoiceControls(): VoiceControls {
  const controls = useContext(VoiceControlsContext);
  if (!controls) throw new Error('This element belongs inside the workspace');
  return controls;
}

/**
 * The selector should return a value that the state already holds. An object built anew on each
 * call counts as a change every time.
 */
export function useVoicePlace<Value>(selector: (state: VoicePlaceState) => Value): Value {
  return useStore(useVoiceControls().state, selector);
}

/**
 * One shared object, so people without an entry of their own get the same reference on each
 * render.
 */
const NORMAL_AUDIO = { volume: 100, muted: false };

export const useParticipantAudio = (userId: string) =>
  useVoicePlace(({ participantAudio }) => participantAudio[userId]) ?? NORMAL_AUDIO;

export interface JoinButtonState {
  readonly isConnected: boolean;
  readonly isDisabled: boolean;
  readonly label: string;
  /** Says why, where the button is disabled. */
  readonly tooltip: string;
}

interface JoinableChannel {
  readonly id: string;
  readonly effectivePermissions: readonly string[];
}

/** The button that joins or leaves a voice channel. */
export function joinButtonState(
  { id, effectivePermissions }: JoinableChannel,
  { connection, status }: Pick<VoicePlaceState, 'connection' | 'status'>,
  isSwitching: boolean,
): JoinButtonState {
  // isSwitching doesn't say which channel is meant, so a pending switch disables the button of
  // every channel.
  const isPending = isSwitching || status === 'disconnecting';
  // A matching channel isn't enough: while the status is "connecting", the button of that same
  // channel still counts as not connected.
  const isConnected = connection?.channelId === id && (status === 'connected' || status === 'reconnecting');
  const label = isConnected ? 'Отключиться от канала' : 'Подключиться к каналу';
  // The first obstacle that applies wins. Rights are not looked at for the channel the user is in,
  // so somebody who lost them can still leave. Without an obstacle this is false, and the tooltip
  // falls back to the label: status "idle" with both rights gives an enabled button whose tooltip
  // equals its label.
  const obstacle = isConnected
    ? isPending && 'Отключение от канала выполняется'
    : !effectivePermissions.includes('VIEW_CHANNEL')
      ? 'Нет права просматривать канал'
      : !effectivePermissions.includes('CONNECT_VOICE')
        ? 'Нет права подключаться к голосовому каналу'
        : isPending || status === 'connecting'
          ? 'Подключение к голосовому каналу выполняется'
          : status === 'reconnecting' && 'Дождитесь восстановления голосового подключения';
  return { isConnected, isDisabled: !!obstacle, label, tooltip: obstacle || label };
}

export function useJoinButton(channel: JoinableChannel): JoinButtonState {
  const { transition } = useVoiceControls();
  // Reduced to a boolean inside the selector, so going from "confirming" to "running" causes no
  // new render.
  const isSwitching = useStore(transition, ({ phase }) => phase !== 'idle');
  const status = useVoicePlace((state) => state.status);
  const connection = useVoicePlace((state) => state.connection);
  return joinButtonState(channel, { connection, status }, isSwitching);
}
