/*
 * Renders the voice panel over a hand-made store for a user who is connected but has no right to
 * publish. It checks both that the panel says so and that the microphone button still works.
 */
import type { VoiceAccess } from '@nadri/api-client';
import { render, screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { initialState, rightsOf } from './session/voice-state';
import type { Stage } from './stage/stage';
import { StageContext } from './stage/stage-context';
import { VoicePanel } from './voice-panel';

it('tells a listener that nobody hears them, and lets them switch the microphone off before they may speak', () => {
  const setMuted = vi.fn();
  const state = createStore(() => ({
    ...initialState,
    status: 'connected',
    connection: { channelId: 'room', channelName: 'Двор', communityName: 'Дом 14' },
    ...rightsOf({ canPublish: false } as VoiceAccess),
  }));
  render(
    <StageContext value={{ voice: { state, setMuted } } as unknown as Stage}>
      <VoicePanel onFocusLost={() => {}} />
    </StageContext>,
  );
  const microphone = screen.getByRole('button', { name: 'Выключить микрофон' });
  // The button keeps its usual name, and the hint is in its description.
  expect(microphone.getAttribute('aria-description')).toContain('Вас не слышно');
  microphone.click();
  // The store starts unmuted and the mock doesn't change it, so one click has to ask for muting.
  expect(setMuted).toHaveBeenCalledWith(true);
});
