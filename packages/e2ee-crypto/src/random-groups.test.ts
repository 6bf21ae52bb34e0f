/*
 * Plays random histories of a chat on many devices and checks who can read what. A step picks a
 * member and an action; the member catches up with the event log, acts on its own device, and the
 * result is appended to the log together with the epoch and the devices that should be able to
 * read it. At the end the texts that each remaining member opened are compared with those lists,
 * and removed devices and a newcomer must fail on the messages that are not theirs.
 */
import { expect, it } from 'vitest';
import { TestDevice } from '../test/devices';

// NADRI_MLS_RANDOM_GROUPS=200 npx vitest run --project unit random-groups
const GROUPS = Number(process.env['NADRI_MLS_RANDOM_GROUPS'] ?? 3);
/**
 * Seeds count up from here, and the test's name shows the seed. To repeat the choices of group 17
 * alone, set the seed to 17 and the number of groups to 1.
 */
const FIRST_SEED = Number(process.env['NADRI_MLS_RANDOM_SEED'] ?? 1);
const STEPS = 40;
const MAXIMUM_MEMBERS = 30;
const chatId = 'chat';

/**
 * Returns a generator with its own state, so equal seeds give equal choices. The state is kept to
 * 32 bits by "| 0", and ">>> 0" makes the mixed value non-negative before the remainder brings it
 * into 0 to below - 1.
 */
function randomNumbers(seed: number): (below: number) => number {
  let value = seed * 0x9e3779b9;
  return (below) => {
    value = (value + 0x6d2b79f5) | 0;
    let mixed = Math.imul(value ^ (value >>> 15), 1 | value);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed);
    return ((mixed ^ (mixed >>> 14)) >>> 0) % below;
  };
}

interface Event {
  kind: 'commit' | 'application';
  bytes: string;
  sender: string;
  /**
   * The epoch after the event: a commit made in epoch 4 is logged with 5.
   */
  epoch: number;
  /** Who was in the group when the event was accepted. */
  readers: string[];
  text?: string;
}

interface Participant {
  device: TestDevice;
  /**
   * Number of log events this device has behind it, and so also the index of the next one to
   * process.
   */
  sequence: number;
  read: string[];
}

/** A chat's event log with the service's one rule: only who has seen everything may add the next event. */
class Chat {
  readonly events: Event[] = [];
  readonly members = new Map<string, Participant>();
  readonly gone: Participant[] = [];
  epoch = 0;
  private messages = 0;
  private devices = 0;

  constructor(private readonly random: (below: number) => number) {}

  async start(): Promise<void> {
    const device = await this.newDevice();
    await device.run('create_group', { chatId, identity: device.id });
    this.members.set(device.id, { device, sequence: 0, read: [] });
  }

  newDevice = () => TestDevice.create(`device-${++this.devices}`);
  /**
   * The group is never empty, as a member cannot remove itself, so the index always hits.
   */
  anyMember = () => [...this.members.values()][this.random(this.members.size)]!;

  async catchUp(member: Participant): Promise<void> {
    while (member.sequence < this.events.length) {
      const { kind, bytes, sender, epoch, text } = this.events[member.sequence]!;
      // Numbers start at 1 while the log's indexes start at 0: the event at index 0 has sequence
      // 1.
      const event = { chatId, sequence: member.sequence + 1, expectedEpoch: epoch };
      if (kind === 'commit') {
        expect((await member.device.run('apply_commit', { ...event, commit: bytes })).senderDeviceId).toBe(
          sender,
        );
      } else {
        const reply = await member.device.run('receive', { ...event, bytes });
        expect([reply.senderDeviceId, reply.payload]).toEqual([sender, { text }]);
        member.read.push(text!);
      }
      member.sequence += 1;
    }
  }

  private async accept(
    member: Participant,
    event: Omit<Event, 'sender' | 'epoch' | 'readers'>,
  ): Promise<void> {
    // Taken while the membership is still the one before the change: the commit that removes a
    // device lists it as a reader, and the commit that adds one does not.
    const readers = [...this.members.keys()].filter((id) => id !== member.device.id);
    this.events.push({ ...event, sender: member.device.id, epoch: this.epoch, readers });
    // Skips nothing but the member's own event, provided that it had caught up before; every
    // caller sees to that.
    member.sequence = this.events.length;
    await member.device.run('checkpoint', { chatId, sequence: member.sequence, expectedEpoch: this.epoch });
  }

  async send(member: Participant): Promise<void> {
    await this.catchUp(member);
    const text = `message ${++this.messages}`;
    if (this.random(4) === 0) {
      // Given up before the service took it: the host puts the state from before back.
      const before = member.device.state;
      await member.device.run('send', { chatId, payload: { text: 'given up' } });
      member.device.state = before;
    }
    const { bytes } = await member.device.run('send', {
      chatId,
      payload: { text },
      expectedEpoch: this.epoch,
    });
    await this.accept(member, { kind: 'application', bytes, text });
  }

  /** Prepares a commit; now and then somebody else is faster and it has to be prepared again. */
  async commit(member: Participant, op: string, fields: () => Promise<Record<string, unknown>>) {
    await this.catchUp(member);
    if (this.random(4) === 0 && this.members.size > 1) {
      const before = member.device.state;
      await member.device.run(op, { chatId, ...(await fields()), expectedEpoch: this.epoch });
      member.device.state = before;
      // The faster member can be the very target of this commit. Its event puts the first member
      // behind, so that one must catch up, perhaps into a new epoch, before it prepares again.
      const faster = [...this.members.values()].find((other) => other !== member)!;
      await (this.random(2) === 0 ? this.send(faster) : this.update(faster));
      await this.catchUp(member);
    }
    const reply = await member.device.run(op, { chatId, ...(await fields()), expectedEpoch: this.epoch });
    // Raised before accept, which writes the epoch into the event and expects it in the sender's
    // checkpoint.
    this.epoch += 1;
    await this.accept(member, { kind: 'commit', bytes: reply.commit });
    return reply;
  }

  /**
   * Does not go through commit, which itself calls this for the faster member: a race cannot start
   * another race.
   */
  async update(member: Participant): Promise<void> {
    await this.catchUp(member);
    const { commit } = await member.device.run('self_update', { chatId, expectedEpoch: this.epoch });
    this.epoch += 1;
    await this.accept(member, { kind: 'commit', bytes: commit });
  }

  private async join(device: TestDevice, welcome: string): Promise<void> {
    // The commit that lets the device in must be the last event of the log here, as the device
    // starts right behind it.
    const sequence = this.events.length;
    await device.run('join', { chatId, welcome, sequence, expectedEpoch: this.epoch });
    this.members.set(device.id, { device, sequence, read: [] });
  }

  async add(member: Participant): Promise<void> {
    const device = await this.newDevice();
    const keyPackage = await device.keyPackage();
    const { welcome } = await this.commit(member, 'add_member', async () => ({
      keyPackage,
      targetDeviceId: device.id,
    }));
    await this.join(device, welcome);
  }

  async remove(member: Participant, target: Participant): Promise<void> {
    const targetDeviceId = target.device.id;
    await this.commit(member, 'remove_member', async () => ({ targetDeviceId }));
    this.members.delete(targetDeviceId);
    this.gone.push(target);
  }

  async refresh(member: Participant, target: Participant): Promise<void> {
    const targetDeviceId = target.device.id;
    const keyPackage = await target.device.keyPackage();
    const { welcome } = await this.commit(member, 'refresh_member', async () => ({
      targetDeviceId,
      keyPackage,
    }));
    const { read } = target;
    // What it had not read by then is lost to it, as the new place in the group starts here.
    for (const event of this.events.slice(target.sequence)) {
      // Has to follow the commit, during which the target may still have read on. With the target
      // at 5 and nine events in the log, those at indexes 5 to 8 are no longer expected of it.
      event.readers = event.readers.filter((id) => id !== targetDeviceId);
    }
    await this.join(target.device, welcome);
    // Joining made a new participant with an empty list; what was read before the refresh still
    // counts in the final comparison.
    this.members.get(targetDeviceId)!.read = read;
  }

  async changeKey(member: Participant): Promise<void> {
    const { device } = member;
    const { publicKey } = await device.run('prepare_signing_key');
    await device.run('activate_signing_key', { publicKey });
    await this.update(member);
    // device.publicKey must still name the old key here, so it is replaced only afterwards.
    await device.run('retire_signing_key', { publicKey: device.publicKey });
    device.publicKey = publicKey;
  }

  async step(): Promise<void> {
    const member = this.anyMember();
    const other = this.anyMember();
    const choice = this.random(20);
    // An action that is not possible falls through to a later one. With a choice of 7 and the same
    // member drawn twice, neither removal nor refresh applies and the member updates itself.
    if (choice < 6 && this.members.size < MAXIMUM_MEMBERS) return this.add(member);
    if (choice < 8 && other !== member) return this.remove(member, other);
    if (choice < 10 && other !== member) return this.refresh(member, other);
    if (choice < 13) return this.update(member);
    if (choice < 15) return this.changeKey(member);
    return this.send(member);
  }
}

/** Tries every later event on a device as it was when it left, and every earlier one on a newcomer. */
async function cannotRead(device: TestDevice, events: Event[]): Promise<void> {
  for (const { kind, bytes } of events) {
    if (kind !== 'application') continue;
    // The number lies far beyond the end of any log here, so it is higher than every position the
    // device has seen.
    await expect(device.run('receive', { chatId, bytes, sequence: 1_000_000 })).rejects.toThrow(
      'message_rejected',
    );
  }
}

it.each(Array.from({ length: GROUPS }, (_, index) => FIRST_SEED + index))(
  'in random group %i every member reads every message it should, and nobody else any',
  async (seed) => {
    const chat = new Chat(randomNumbers(seed));
    await chat.start();
    // Some groups start big, so that later changes meet a tree with several levels.
    for (let count = (seed % 4) * 8; count > 0; count--) await chat.add(chat.anyMember());
    for (let step = 0; step < STEPS; step++) await chat.step();
    // Ends the log with a message sent after the last change, so every removed device has at least
    // one that it must not open.
    await chat.send(chat.anyMember());

    const memberLists = new Set<string>();
    for (const member of chat.members.values()) {
      await chat.catchUp(member);
      memberLists.add(JSON.stringify(await member.device.run('members', { chatId })));
      const due = chat.events.filter(({ text, readers }) => text && readers.includes(member.device.id));
      expect(member.read).toEqual(due.map(({ text }) => text));
    }
    // One distinct text means that all members hold the same list in the same order.
    expect(memberLists.size).toBe(1);
    expect(JSON.parse([...memberLists][0]!).members).toHaveLength(chat.members.size);

    for (const { device, sequence } of chat.gone) {
      // Finds the first event after the device's last position that was not meant for it. The
      // position matters: a device is not among the readers of its own messages either, and those
      // lie before it.
      const left = chat.events.findIndex(
        ({ readers }, index) => index >= sequence && !readers.includes(device.id),
      );
      if (left >= 0) await cannotRead(device, chat.events.slice(left));
    }
    const newcomer = await chat.newDevice();
    const earlier = chat.events.length;
    const keyPackage = await newcomer.keyPackage();
    const inviter = chat.anyMember();
    const request = { chatId, keyPackage, targetDeviceId: newcomer.id };
    // Goes past the chat's log on purpose: the commit is not recorded, so every logged event is
    // older than the newcomer's place.
    const { welcome } = await inviter.device.run('add_member', request);
    await newcomer.run('join', { chatId, welcome, sequence: earlier + 1 });
    await cannotRead(newcomer, chat.events);
  },
  60_000,
);
