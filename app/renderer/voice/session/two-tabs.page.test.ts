/*
 * Two controls with separate states write to one storage, as two tabs do. Changing the volume of
 * one person in the second must keep the mute that the first has stored for another.
 */
import { expect, it } from 'vitest';
import { ChannelControls } from './channel-controls';
import { loadParticipantAudio } from './participant-audio';

it('keeps whom the user has muted in another tab', () => {
  class Controls extends ChannelControls {}
  const services = {} as ConstructorParameters<typeof Controls>[0];
  const [one, other] = [new Controls(services), new Controls(services)];
  one.setParticipantMuted('boris', true);
  other.setParticipantVolume('vera', 50);
  expect(loadParticipantAudio()).toMatchObject({ boris: { muted: true }, vera: { volume: 50 } });
});
