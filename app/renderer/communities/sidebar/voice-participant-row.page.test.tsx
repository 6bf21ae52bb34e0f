import type { CommunityChannel } from '@nadri/api-client';
import { act, render, screen } from '@testing-library/react';
import { Profiler } from 'react';
import { expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { SignedInContext } from '../../core/account-context';
import type { VoiceParticipant } from '../../core/realtime-events';
import type { Communities } from '../communities';
import { CommunitiesContext } from '../communities-context';
import { type VoiceControls, VoiceControlsContext, type VoiceLevels } from '../voice-controls';
import { VoiceParticipantRow } from './voice-participant-row';

it('shows how loudly somebody speaks without drawing anything again', () => {
  const levels = createStore<VoiceLevels>(() => ({ speakingUserIds: [], audioLevels: {} }));
  const controls = {
    levels,
    state: createStore(() => ({ status: 'connected', desired: { kind: 'idle' }, participantAudio: {} })),
  } as unknown as VoiceControls;
  const communities = { state: createStore(() => ({ records: {}, selectedCommunityId: null })) };
  const drawn = vi.fn();
  render(
    <SignedInContext value={{ user: { id: 'anna' } } as never}>
      <CommunitiesContext value={communities as unknown as Communities}>
        <VoiceControlsContext value={controls}>
          <Profiler id="row" onRender={drawn}>
            <VoiceParticipantRow
              channel={{ id: 'room', effectivePermissions: [] as string[] } as CommunityChannel}
              participant={{ userId: 'oleg', displayName: 'Олег' } as VoiceParticipant}
            />
          </Profiler>
        </VoiceControlsContext>
      </CommunitiesContext>
    </SignedInContext>,
  );
  const row = screen.getByRole('listitem');
  const speak = (audioLevels: Record<string, number>, speakingUserIds: string[]) =>
    act(() => levels.setState({ audioLevels, speakingUserIds }));
  drawn.mockClear();

  speak({ oleg: 0.5, vera: 1 }, ['oleg', 'vera']);
  expect(row.style.getPropertyValue('--level')).toBe('44%');
  expect(row.hasAttribute('data-speaking')).toBe(true);
  speak({ vera: 1 }, ['vera']);
  expect(row.style.getPropertyValue('--level')).toBe('0%');
  expect(row.hasAttribute('data-speaking')).toBe(false);
  expect(drawn).not.toHaveBeenCalled();
});
