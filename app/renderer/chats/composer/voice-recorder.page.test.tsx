/*
 * Renders `VoiceRecorder` over a hand-made store instead of a real recorder, to check where the
 * keyboard's focus goes and what a held Enter does. The tests play the recorder's part themselves:
 * they set its phase through the store that `show` returns, so no microphone is needed.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { VoiceNoteRecorder } from '../../audio/recording/voice-note-recorder';
import { aMessageView } from '../../messages/testing/message-view';
import { stubLayout } from '../../testing/stub-layout';
import type { Composer } from './composer';
import { VoiceRecorder } from './voice-recorder';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * Only the methods given in `actions` exist on this recorder, so a test must pass those that its
 * clicks reach. `setState` merges, so `preview` stays until it is set to null.
 */
function show(actions: Partial<VoiceNoteRecorder> = {}) {
  const state = createStore<object>(() => ({ phase: 'idle', elapsed: 0, samples: [], preview: null }));
  const recorder = { state, ...actions } as unknown as VoiceNoteRecorder;
  const composer = { state: createStore(() => ({ voiceNotes: [] })) } as unknown as Composer;
  stubLayout();
  URL.createObjectURL = () => 'blob:1';
  URL.revokeObjectURL = () => {};
  const { Surroundings: wrapper } = aMessageView();
  render(
    <VoiceRecorder
      composer={composer}
      recorder={recorder}
      hidden={false}
      disabled={false}
      collapsed={false}
    />,
    { wrapper },
  );
  return state;
}

const preview = { file: new File(['a'], 'a'), duration: 1 };

test('whoever records with the keyboard finds the next button under it', () => {
  const state = show();
  const focused = () => document.activeElement?.getAttribute('aria-label');
  // Showing the recorder must not take the focus by itself.
  expect(focused()).toBeFalsy();
  screen.getByRole('button').focus();
  act(() => state.setState({ phase: 'recording' }));
  expect(focused()).toBe('Остановить запись');
  // The stop button is disabled in this phase but still there; the focus moves on only when the
  // preview comes.
  act(() => state.setState({ phase: 'finishing' }));
  act(() => state.setState({ phase: 'preview', preview }));
  expect(focused()).toBe('Отправить голосовое сообщение');
  act(() => state.setState({ phase: 'idle', preview: null }));
  expect(focused()).toBe('Записать голосовое сообщение');
});

test('an Enter that is held down records, and sends nothing', async () => {
  const finish = vi.fn();
  const state = show({
    start: async () => state.setState({ phase: 'recording' }),
    stop: () => state.setState({ phase: 'preview', preview }),
    finish,
  });
  screen.getByRole('button').focus();
  // Enter goes down five times before it is released: the first press starts the recording and
  // moves the focus to the stop button, where the repeats must not click.
  await userEvent.keyboard('{Enter>5/}');
  expect(finish).not.toHaveBeenCalled();
  expect(state.getState()).toMatchObject({ phase: 'recording' });
});
