/*
 * Draws a single voice participant row with hand-made stores in place of the service and the voice
 * connection. One test checks which role is shown, the other that a change of sound level reaches
 * the element without a React render.
 */
import type { CommunityChannel } from '@nadri/api-client';
import { act, cleanup, render, screen } from '@testing-library/react';
import { Profiler } from 'react';
import { expect, it, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { SignedInContext } from '../../core/account-context';
import type { VoiceParticipant } from '../../core/realtime-events';
import type { Communities } from '../communities';
import { CommunitiesContext } from '../communities-context';
import { type VoiceControls, VoiceControlsContext, type VoiceLevels } from '../voice-controls';
import { VoiceParticipantRow } from './voice-participant-row';

/**
 * The state is fixed for the whole test. The Profiler calls onRender for each commit inside it,
 * which is how a render can be counted.
 */
const draw = (state: object, controls: VoiceControls, participant: object, onRender = () => {}) =>
  render(
    <SignedInContext value={{ user: { id: 'anna' } } as never}>
      <CommunitiesContext value={{ state: createStore(() => state) } as unknown as Communities}>
        <VoiceControlsContext value={controls}>
          <Profiler id="row" onRender={onRender}>
            <VoiceParticipantRow
              channel={{ id: 'room', effectivePermissions: [] as string[] } as CommunityChannel}
              participant={{ userId: 'oleg', displayName: 'Олег', ...participant } as VoiceParticipant}
            />
          </Profiler>
        </VoiceControlsContext>
      </CommunitiesContext>
    </SignedInContext>,
  );

const controlsWith = (levels: VoiceControls['levels']) =>
  ({
    levels,
    state: createStore(() => ({ status: 'connected', desired: { kind: 'idle' }, participantAudio: {} })),
  }) as unknown as VoiceControls;

const silence = (): VoiceLevels => ({ speakingUserIds: [], audioLevels: {} });

it('shows the highest role that has a colour', () => {
  // The higher role has no colour, and the participant below brings its name without a roleColor.
  // The row must therefore pass over it and take the lower one.
  const roles = [
    { id: 'senior', name: 'Старший', color: null, position: 2 },
    { id: 'sound', name: 'Звук', color: '#c03030', position: 1 },
  ];
  const state = {
    selectedCommunityId: 'club',
    records: { club: { id: 'club', channels: [{ id: 'room' }] } },
    selectedChannelIds: { club: 'room' },
    channelMembers: { room: [{ userId: 'oleg', roles }] },
  };
  draw(state, controlsWith(createStore(silence)), { roleName: 'Старший' });
  expect(screen.getByText('Звук')).toBeDefined();
  // The next test expects a single list item, so this row must not stay on the page.
  cleanup();
});

it('shows how loudly somebody speaks without drawing anything again', () => {
  const levels = createStore(silence);
  const drawn = vi.fn();
  draw({ records: {}, selectedCommunityId: null, channelMembers: {} }, controlsWith(levels), {}, drawn);
  const row = screen.getByRole('listitem');
  const speak = (audioLevels: Record<string, number>, speakingUserIds: string[]) =>
    act(() => levels.setState({ audioLevels, speakingUserIds }));
  // Forgets the calls of the first render, so that only later ones count.
  drawn.mockClear();

  // Vera is louder, which would show if the row took somebody else's level. For 0.5 the tint is 24
  // + 0.5 * 40 = 44%.
  speak({ oleg: 0.5, vera: 1 }, ['oleg', 'vera']);
  expect(row.style.getPropertyValue('--level')).toBe('44%');
  expect(row.hasAttribute('data-speaking')).toBe(true);
  // Oleg is now missing from both fields, which has to count as silence and not leave the old
  // value behind.
  speak({ vera: 1 }, ['vera']);
  expect(row.style.getPropertyValue('--level')).toBe('0%');
  expect(row.hasAttribute('data-speaking')).toBe(false);
  expect(drawn).not.toHaveBeenCalled();
});
