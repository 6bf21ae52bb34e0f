/*
 * Checks that a member's tracks reach others only after activation, and not at all if a listener
 * to 'joined' removes the member. Listener records whose tracks it is offered, and the refused
 * variable selects the identity that the room's emit callback throws out.
 */
import { AddTrackRequest } from '@livekit/protocol';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { MediaRoom } from './media-room';
import { Member } from './member';
import { PublishedTrack } from './published-track';

class Listener extends Member {
  readonly received: string[] = [];

  constructor(identity: string) {
    super({ room: 'room', identity, name: '', metadata: '', sources: ['microphone'], issue: 1 });
  }

  override receiveTrack(_track: PublishedTrack, { identity }: Member): void {
    this.received.push(identity);
  }
}

let room: MediaRoom;
let refused: string;
beforeEach(() => {
  refused = '';
  room = new MediaRoom('room', {
    emit: (event, member) => {
      // Removes the member while activate is still running, so activate has to notice this after
      // it has emitted the event.
      if (event === 'joined' && member.identity === refused) room.remove(member);
    },
    dismissed: () => {},
    emptied: () => {},
  });
});
afterEach(() => {
  // Removing the last member also stops the room's interval, which would otherwise outlive the
  // test.
  for (const member of room.all()) room.remove(member);
});

function enter(identity: string): Listener {
  const member = new Listener(identity);
  room.add(member);
  return member;
}

it('lets nobody be heard before the service has accepted them', () => {
  const anna = enter('anna');
  room.activate(anna);
  const boris = enter('boris');
  room.publish(boris, new PublishedTrack(boris, new AddTrackRequest()));
  expect([anna.received, room.tracksFor(anna)]).toEqual([[], []]);
  room.activate(boris);
  expect(anna.received).toEqual(['boris']);

  refused = 'vera';
  const vera = enter('vera');
  room.publish(vera, new PublishedTrack(vera, new AddTrackRequest()));
  room.activate(vera);
  expect(anna.received).toEqual(['boris']);
});
