// For engineers: several accounts do random things under random faults. After each storm every device must show the same
// history, with everything that was sent, once. Prints the seed and the last steps when something is wrong. The seed
// repeats what is done, not the exact order in which devices get their turns.
//   npx tsx app/test/protected-chats/storm.ts [SEED] [MINUTES]
// STORM_GO_ON=1 goes on with the next seed after a failure, STORM_TRACE=1 prints everything at once, and STORM_STEPS=1
// adds every step of the devices.
import { isDeepStrictEqual } from 'node:util';
import { CryptoTransport } from '../../renderer/e2ee/crypto-transport';
import type { ReadableMessage } from '../../renderer/e2ee/history';
import { createGroup } from './device';
import { isPassing, Player, pause, type Random, randomFrom } from './storm-player';
import { begin, maintain, signIn, trustOf } from './trusted-devices';
import { World } from './world';

/**
 * The order matters: accounts are sorted back into it and then used by position. The first two
 * share the direct chat and stay in the group, the first removes and invites, the last two come
 * and go.
 */
const NAMES = ['Анна', 'Борис', 'Вера', 'Глеб'];
const STORMS = 4;
const STEPS_EACH = 6;
const MAX_DEVICES = 3;
const SETTLING_PASSES = 8;
/** A message that waits longer would do so for ever. */
const LONGEST_WAIT_MS = 300_000;
const LINES_SHOWN = 400;

const firstSeed = Number(process.argv[2] ?? Date.now() % 1_000_000);
/**
 * Looked at only before a seed begins, so a run under way is finished even past the limit.
 */
const minutes = Number(process.argv[3] ?? 5);

interface Account {
  name: string;
  players: Player[];
  /** Whether it has been in the group since before the present storm. */
  isSettled: boolean;
}

/**
 * What is expected of one message, kept under its id. A message may show up in a history before
 * isDone is true, since its sender can lose the answer; that is no fault.
 */
interface Sent {
  chatId: string;
  sender: Account;
  /** The service is said to have it. */
  isDone: boolean;
  /** Accounts that must have it. */
  readers: Account[];
  /**
   * All texts it was ever given. An edit is added before it is tried and may fail, so a device may
   * show any of them.
   */
  texts: Set<string>;
  /**
   * Set before the deletion is tried. It keeps the message from being picked for further changes
   * and copies, whether or not the deletion succeeds.
   */
  isDeleted?: true;
  /** Its sender has taken it back before the service had it. */
  isCancelled?: true;
  /** In a calm, all its readers had it. */
  isRead?: true;
}

/**
 * The run of one seed. #sent is a model of what was written: #rage lets users act and records it
 * there, #settle then compares the history on each device with it.
 */
class Storm {
  readonly #random: Random;
  readonly #lines: string[] = [];
  readonly #sent = new Map<string, Sent>();
  readonly #accounts: Account[] = [];
  readonly #started = Date.now();
  /**
   * Attempts, not successes, so it is an upper limit for the copies a history may show.
   */
  #forwards = 0;
  /**
   * Shared by texts and the names of added devices, so neither occurs twice in a run.
   */
  #counter = 0;
  #world!: World;
  /**
   * The group first, the direct chat second; #chatFor relies on that.
   */
  #chats: string[] = [];
  #groupId = '';
  #isOver = false;

  constructor(readonly seed: number) {
    this.#random = randomFrom(seed);
  }

  /**
   * An arrow function, because it is handed to the players as a plain value and must keep its
   * this.
   */
  #log = (line: string) => {
    const text = `${((Date.now() - this.#started) / 1000).toFixed(2)} ${line}`;
    this.#lines.push(text);
    if (process.env['STORM_TRACE']) console.log(text);
  };

  #pick<T>(items: readonly T[]): T {
    return items[Math.floor(this.#random() * items.length)]!;
  }

  async run(): Promise<void> {
    this.#world = await World.start();
    try {
      await Promise.all(
        NAMES.map(async (name) => {
          const { device } = await begin(this.#world, name);
          this.#accounts.push({ name, players: [this.#player(name, 1, device)], isSettled: true });
        }),
      );
      // Registrations run side by side and accounts are added as they finish, yet the rest of the
      // class picks them by position.
      this.#accounts.sort((one, other) => one.name.localeCompare(other.name));
      const [anna, boris, ...others] = this.#players.map(({ device }) => device);
      this.#groupId = await createGroup([anna!, boris!, ...others]);
      const [messageId, text] = [crypto.randomUUID(), 'привет'];
      const { chatId } = await anna!.transport.beginDirect(boris!.userId, text, { messageId });
      this.#chats = [this.#groupId, chatId];
      this.#remember(chatId, this.#accounts[0]!, messageId, text).isDone = true;
      // A calm before the first storm: what fails here has nothing to do with deaths or network
      // faults.
      await this.#settle();
      for (let storm = 1; storm <= STORMS; storm++) {
        this.#log(`--- storm ${storm}`);
        await this.#rage();
        this.#log(`--- calm ${storm}`);
        await this.#settle();
      }
    } catch (error) {
      console.log(this.#lines.slice(-LINES_SHOWN).join('\n'));
      throw error;
    } finally {
      // Promise.all gives up at the first failure while other loops still run. This stops them
      // before their next step, so it is set before the world closes under them.
      this.#isOver = true;
      await this.#world.close();
    }
  }

  #player(name: string, place: number, device: Player['device']): Player {
    // With a generator of its own, a device's fate does not shift with the number of steps others
    // take. The shared one yields multiples of 1 / 2 ** 32, so the product is a whole number.
    return new Player(`${name}-${place}`, device, randomFrom(this.#random() * 2 ** 32), this.#log);
  }

  /**
   * Computed at each use, since devices are added and revoked during a storm. The first one
   * belongs to the first account and is the reference in #faults.
   */
  get #players(): Player[] {
    return this.#accounts.flatMap(({ players }) => players);
  }

  #membersOf(chatId: string): Account[] {
    return chatId === this.#groupId ? this.#accounts : this.#accounts.slice(0, 2);
  }

  /**
   * Must come before sending: others may show a message before its sender hears of success, and an
   * unknown id counts as written by nobody. In the group only accounts settled at this moment have
   * to get it; one that has just left is not among the readers.
   */
  #remember(chatId: string, sender: Account, messageId: string, text: string): Sent {
    const readers = this.#membersOf(chatId).filter(
      (account) => chatId !== this.#groupId || account.isSettled,
    );
    const sent: Sent = { chatId, sender, isDone: false, readers, texts: new Set([text]) };
    this.#sent.set(messageId, sent);
    return sent;
  }

  // Trouble

  async #rage(): Promise<void> {
    // The chance at a single step: 0.0002 is one death in 5000 steps on average, 0 a storm of
    // network faults alone.
    const deathRate = this.#pick([0, 0.0002, 0.0006]);
    const faultEvery = this.#pick([700, 2000, 10_000]);
    this.#log(`deaths ${deathRate}, faults every ${faultEvery} ms`);
    const { faults } = this.#world.service;
    // The timer fires by the clock. Drawing from the shared generator there would shift the
    // choices made after it.
    const random = randomFrom(this.#random() * 2 ** 32);
    const trouble = setInterval(() => {
      const one = random();
      // Half drop the answer, a fifth give 503, a tenth 429 and a fifth a delay. With 0.75 the
      // first test fails, the second holds, and 0.75 is not below 0.7, so it is 429.
      const fault =
        one < 0.5 ? { dropAnswer: true } : one < 0.8 ? { status: one < 0.7 ? 503 : 429 } : { delayMs: 2000 };
      const method = random() < 0.5 ? 'POST' : undefined;
      // Those that have hit nobody would add up.
      faults!.clear();
      faults!.add({ path: '^/(?:crypto|chats)', method, ...fault });
    }, faultEvery);
    for (const player of this.#players) player.deathRate = deathRate;
    let isTalking = true;
    // Begun for the devices present now. One let in during the storm gets neither background work
    // nor user actions until the next.
    const background = this.#accounts.flatMap((account) =>
      account.players.map((player) => this.#live(account, player, () => isTalking && !this.#isOver)),
    );
    try {
      await Promise.all(
        this.#accounts.flatMap((account) => account.players.map((player) => this.#act(account, player))),
      );
    } finally {
      // In the finally block, so that the trouble also ends when one user's step has failed and
      // others are still at work.
      isTalking = false;
      clearInterval(trouble);
      faults!.clear();
      for (const player of this.#players) {
        player.deathRate = 0;
        player.device.isOnline = true;
      }
    }
    // Work begun earlier must end before the calm compares histories. A hang in the background is
    // thrown here.
    await Promise.all(background);
  }

  /** What the application does by itself, beside what its user does. */
  async #live(account: Account, player: Player, isGoingOn: () => boolean): Promise<void> {
    const random = randomFrom(player.name.length + this.seed);
    const { device } = player;
    while (isGoingOn() && !player.isRevoked) {
      const one = random();
      const [label, work]: [string, () => Promise<unknown>] =
        one < 0.6
          ? ['read', () => device.open(CryptoTransport).incrementalHistory(this.#chatFor(account, random))]
          : one < 0.9
            ? ['maintain', () => maintain(device)]
            : ['self', () => device.selfGroup.syncSelf()];
      await this.#tolerate(player, label, work);
      await pause(random() * 1000);
    }
  }

  /**
   * True when the work was done. False leaves it open: the application died, perhaps after the
   * decisive step, or the work failed. Only a hang is thrown on, recognised by the wording of the
   * player's timeout error.
   */
  async #tolerate(player: Player, label: string, work: () => Promise<unknown>): Promise<boolean> {
    try {
      return !!(await player.attempt(label, work));
    } catch (error) {
      if ((error as Error).message.includes(' hangs in ')) throw error;
      if (!isPassing(error)) this.#log(`${player.name} ${label}: ${error}`);
      return false;
    }
  }

  // What users do

  async #act(account: Account, player: Player): Promise<void> {
    // Drawn before the first await, so the players take their seeds in the order of the list.
    const random = randomFrom(this.#random() * 2 ** 32);
    const actions: [weight: number, action: () => Promise<unknown>][] = [
      [8, () => this.#send(account, player, random)],
      [2, () => this.#sendFile(account, player, random)],
      [6, () => this.#change(account, player, random)],
      [1, () => this.#forward(account, player, random)],
      [1, () => this.#comeOrGo(account, player, random)],
      [1, () => this.#addDevice(account, player)],
      [1, () => this.#revoke(account, player)],
      [1, () => this.#rotate(player)],
      [1, () => this.#beOffline(player, random)],
    ];
    const total = actions.reduce((sum, [weight]) => sum + weight, 0);
    for (let step = 0; step < STEPS_EACH && !player.isRevoked && !this.#isOver; step++) {
      // The weights add up to 22. With 0.5 the place is 11; less 8 it is 3, less 2 it is 1, less 6
      // it is -5, so the third action is chosen. The place starts below the total, so one is found
      // each time.
      let place = random() * total;
      const chosen = actions.find(([weight]) => {
        place -= weight;
        return place < 0;
      });
      try {
        await chosen![1]();
      } catch (error) {
        // Another device may revoke this one in the middle of a step, which may then fail in
        // whatever way.
        if (!player.isRevoked) throw error;
      }
      await pause(random() * 500);
    }
  }

  #chatFor(account: Account, random: Random): string {
    // The first two accounts write to the direct chat in three of ten cases. For the others no
    // number is drawn.
    return this.#accounts.indexOf(account) < 2 && random() < 0.3 ? this.#chats[1]! : this.#groupId;
  }

  /** With new ids, and the same ones at each try. */
  async #deliver(
    account: Account,
    player: Player,
    random: Random,
    work: (chatId: string, text: string, messageId: string, eventId: string) => Promise<unknown>,
    regretRate = 0,
  ): Promise<void> {
    const chatId = this.#chatFor(account, random);
    const text = `${player.name} ${++this.#counter}`;
    // Made once, outside the loop: a try after a lost answer or a death must not become a second
    // message.
    const [messageId, eventId] = [crypto.randomUUID(), crypto.randomUUID()];
    const sent = this.#remember(chatId, account, messageId, text);
    this.#log(`${player.name} sends «${text}» (${messageId}) to ${chatId.slice(0, 4)}`);
    // Who has left or was removed waits in vain.
    const isPossible = () => !player.isRevoked && (account.isSettled || chatId !== this.#groupId);
    const started = Date.now();
    let obstacle = '';
    // False, or the promise of a cancellation that runs beside the tries below. The number is
    // drawn even at a rate of 0.
    const regret = random() < regretRate && this.#regret(player, random, messageId, sent);
    for (;;) {
      if (sent.isCancelled) return;
      try {
        const outcome = await player.attempt(`send ${text}`, () => work(chatId, text, messageId, eventId));
        // The application died. The next attempt waits for its restart and repeats the work with
        // the same ids.
        if (!outcome) continue;
        sent.isDone = true;
        this.#log(`${player.name} has sent «${text}»`);
        return;
      } catch (error) {
        // Without a regret under way, a cancellation is an error like others and falls through to
        // the code below.
        if (regret && isCancellation(error)) {
          this.#log(`${player.name} has no longer to send «${text}»`);
          sent.isCancelled = true;
          await regret;
          return;
        }
        if (isPassing(error) && isPossible() && Date.now() - started < LONGEST_WAIT_MS) {
          // Logged only when the obstacle changes, as the loop may come by here every 300 ms for
          // minutes.
          if (obstacle !== `${error}`) this.#log(`${player.name} waits with «${text}»: ${error}`);
          obstacle = `${error}`;
          await pause(300);
          continue;
        }
        this.#log(`${player.name} gives «${text}» up: ${error}`);
        // Thrown only if the message should have gone out. A revoked device, or an account that is
        // no longer settled in the group, just stops trying.
        if (isPossible()) throw error;
        return;
      }
    }
  }

  async #regret(player: Player, random: Random, messageId: string, sent: Sent): Promise<void> {
    const { device } = player;
    // Looks up to 20 times, because the message may not be queued yet at the first look.
    for (let look = 0; look < 20 && !sent.isDone; look++) {
      await pause(random() * 300);
      await this.#tolerate(player, 'cancel', async () => {
        const transport = device.open(CryptoTransport);
        if (!(await transport.unsentMessages(sent.chatId)).includes(messageId)) return;
        const outcome = await transport.cancelPending(sent.chatId, messageId);
        this.#log(`${player.name} cancels ${messageId}: ${outcome}`);
        if (outcome === 'cancelled') sent.isCancelled = true;
        // Ends the loop, as adding 1 leaves infinity unchanged. It is reached only when
        // cancelPending has answered; after a death or an error the next look tries again.
        look = Number.POSITIVE_INFINITY;
      });
    }
  }

  #send(account: Account, player: Player, random: Random): Promise<void> {
    const work = (chatId: string, text: string, messageId: string, eventId: string) =>
      player.device.transport.send(chatId, text, { messageId, clientEventId: eventId });
    return this.#deliver(account, player, random, work, 0.2);
  }

  #sendFile(account: Account, player: Player, random: Random): Promise<void> {
    // Built once, so that repeated tries send the same content.
    const file = new File([`содержимое ${random()}`], 'заметка.txt', { type: 'text/plain' });
    const items = [{ file, displayMode: 'file' as const }];
    return this.#deliver(account, player, random, (chatId, text, messageId) =>
      player.device.transport.sendAttachments(chatId, text, items, { messageId }),
    );
  }

  async #change(account: Account, player: Player, random: Random): Promise<void> {
    const known = [...this.#sent].filter(([, { isDone, isDeleted }]) => isDone && !isDeleted);
    // With nothing known yet the index is 0 in an empty list, and the fallback leaves both names
    // undefined.
    const [messageId, sent] = known[Math.floor(random() * known.length)] ?? [];
    if (!sent || !messageId || !this.#membersOf(sent.chatId).includes(account)) return;
    const { transport } = player.device;
    const act = (kind: Parameters<typeof transport.action>[1], fields = {}) => {
      this.#log(`${player.name} ${kind} ${messageId}`);
      return this.#tolerate(player, kind, () => transport.action(sent.chatId, kind, messageId, fields));
    };
    const one = random();
    // The sender is an account, so any of its devices may edit or delete. For its own messages: 30
    // % edits, 10 % deletions, 40 % reactions, 10 % each for pin and unpin. For those of others,
    // reactions take the first 80 %.
    if (sent.sender === account && one < 0.3) {
      const textSource = `${player.name} ${++this.#counter} (изменено)`;
      // Added before the attempt, because others may see the edit even if the answer is lost here.
      sent.texts.add(textSource);
      await act('edit', { textSource, contentFormat: 'plain' });
    } else if (sent.sender === account && one < 0.4) {
      sent.isDeleted = true;
      await act('delete');
    } else if (one < 0.8) {
      await act('reaction', { emoji: this.#emoji(random), operation: 'toggle' });
    } else {
      await act(one < 0.9 ? 'pin' : 'unpin');
    }
  }

  #emoji = (random: Random) => ['👍', '😀', '🔥'][Math.floor(random() * 3)]!;

  async #forward(account: Account, player: Player, random: Random): Promise<void> {
    const known = [...this.#sent].filter(([, { isDone, isDeleted }]) => isDone && !isDeleted);
    const [messageId, sent] = known[Math.floor(random() * known.length)] ?? [];
    if (!sent || !messageId || !this.#membersOf(sent.chatId).includes(account)) return;
    // Counted first: a forward that seems to fail may still have made its copy.
    this.#forwards++;
    this.#log(`${player.name} forwards ${messageId}`);
    const { transport, userId } = player.device;
    const target = this.#chatFor(account, random);
    await this.#tolerate(player, 'forward', () =>
      transport.forward(sent.chatId, messageId, target, { senderId: userId }),
    );
  }

  async #comeOrGo(account: Account, player: Player, random: Random): Promise<void> {
    const owner = this.#accounts[0]!;
    const { client } = player.device;
    const path = `/chats/${this.#groupId}`;
    if (account !== owner) {
      // Anna's and Boris's direct chat and their devices keep the group going.
      if (account === this.#accounts[1]) return;
      // Before the request: from now on a group message may miss the account, so #remember must no
      // longer name it as a reader.
      account.isSettled = false;
      this.#forget(account);
      this.#log(`${player.name} leaves`);
      // May fail, for instance under a fault. Who really is inside is asked of the service in
      // #settle.
      await client.post(`${path}/leave`).catch(() => {});
      return;
    }
    const other = this.#accounts[random() < 0.5 ? 2 : 3]!;
    const { userId } = other.players[0]!.device;
    other.isSettled = false;
    this.#forget(other);
    // In the other cases the invitation goes out without a removal, to an account that may be
    // inside or may have left by itself.
    if (random() < 0.4) {
      this.#log(`${player.name} removes ${other.name}`);
      await client.delete(`${path}/participants/${userId}`).catch(() => {});
    }
    await pause(random() * 2000);
    this.#log(`${player.name} invites ${other.name}`);
    await client.post(`${path}/participants`, { participantUserId: userId }).catch(() => {});
  }

  /** What the account has not read yet may or may not reach it. */
  #forget(account: Account): void {
    for (const sent of this.#sent.values()) {
      // What was there in a calm stays required, even if the account leaves and comes back.
      if (sent.chatId !== this.#groupId || sent.isRead) continue;
      sent.readers = sent.readers.filter((reader) => reader !== account);
    }
  }

  /**
   * The two devices take turns: the new one asks, the trusted one decides, the new one
   * initializes, the trusted one finishes, the new one consumes. Each part is repeated after a
   * death, so it first looks at how far things have come.
   */
  async #addDevice(account: Account, trusted: Player): Promise<void> {
    if (account.players.length >= MAX_DEVICES) return;
    const device = await signIn(this.#world, trusted.device);
    const player = this.#player(account.name, ++this.#counter, device);
    player.deathRate = trusted.deathRate;
    this.#log(`${trusted.name} lets ${player.name} in`);
    const request = await player.insist('transfer', () => trustOf(device).createTransfer());
    const code = await trustOf(device).fingerprint(request);
    const offer = await trusted.insist('offer', async () => {
      const [found] = (await trustOf(trusted.device).pending()).filter(({ id }) => id === request.id);
      // A try that died after deciding finds another status and goes straight on.
      if (found!.status === 'pending') await trustOf(trusted.device).decide(found!, true, code);
      await player.insist('await transfer', () => trustOf(device).initialize());
      const accepted = (await trustOf(trusted.device).pending()).find(({ id }) => id === request.id);
      return trustOf(trusted.device).finishAccepted(accepted!);
    });
    await player.insist('consume', async () => {
      // If the transfer was consumed before a death, neither is set and nothing is left to do.
      const { pending, restored } = await device.run('transfer_pending');
      if (pending || restored) await trustOf(device).consumeTransfer(offer.confirmationCode);
    });
    await player.insist('initialize', () => trustOf(device).initialize());
    this.#log(`${player.name} is in`);
    // Only now, so that #faults and other devices of the account do not meet one that is half set
    // up.
    account.players.push(player);
  }

  async #revoke(account: Account, player: Player): Promise<void> {
    const lost = account.players.find((other) => other !== player && !other.isRevoked);
    if (!lost || account.players.length < 2) return;
    // Marked before the request: its loops stop, its errors are tolerated, and another device will
    // not choose it too.
    lost.isRevoked = true;
    this.#log(`${player.name} revokes ${lost.name}`);
    const { id } = await lost.device.transport.identity();
    await player.insist('revoke', async () => {
      const { devices } = await trustOf(player.device).devices();
      // When the application died after the revocation went through, the next try ends here.
      if (devices.find((device) => device.id === id)?.status !== 'active') return;
      await trustOf(player.device).revokeDevice(id);
    });
    account.players = account.players.filter((other) => other !== lost);
  }

  async #rotate(player: Player): Promise<void> {
    this.#log(`${player.name} changes its key`);
    await player.insist('rotate', () => trustOf(player.device).rotateSigningCredential());
  }

  async #beOffline(player: Player, random: Random): Promise<void> {
    this.#log(`${player.name} is offline`);
    // Only the user's own steps pause meanwhile. The background work goes on and meets the missing
    // network.
    player.device.isOnline = false;
    await pause(random() * 5000);
    player.device.isOnline = true;
    this.#log(`${player.name} is online`);
  }

  // What must be true afterwards

  async #settle(): Promise<void> {
    // Failed requests to leave, remove or invite were ignored, so the service is asked who is
    // inside. The first account never leaves and can always ask.
    const { body } = await this.#players[0]!.device.client.get(`/chats/${this.#groupId}/participants`);
    const inside = new Set<string>(body.map(({ userId }: { userId: string }) => userId));
    let faults: string[] = [];
    // Upkeep of the devices runs side by side, so one may miss what another does in the same pass.
    // The first pass without faults ends the loop; those of the last one are thrown.
    for (let pass = 0; pass < SETTLING_PASSES; pass++) {
      await Promise.all(
        this.#players.map(async (player) => {
          await this.#tolerate(player, 'maintain', () => maintain(player.device));
        }),
      );
      faults = await this.#faults(inside);
      if (!faults.length) break;
    }
    if (faults.length) throw new Error(faults.join('\n'));

    // Must precede the sending below, where #remember takes the settled accounts as readers. One
    // that was invited back counts again from here.
    for (const account of this.#accounts) account.isSettled = inside.has(account.players[0]!.device.userId);
    await Promise.all(
      this.#accounts.flatMap((account) =>
        account.players.map(async (player) => {
          // A constant 0.99 is above 0.3 in #chatFor and above the regret rate of 0.2, so the
          // message goes to the group and is not cancelled.
          if (account.isSettled) await this.#send(account, player, () => 0.99);
        }),
      ),
    );
    // No passes this time: what was just written must be readable without further upkeep.
    const left = await this.#faults(inside);
    if (left.length) throw new Error(`After everybody wrote once more:\n${left.join('\n')}`);
    for (const sent of this.#sent.values()) if (sent.isDone) sent.isRead = true;
  }

  async #faults(inside: ReadonlySet<string>): Promise<string[]> {
    const faults: string[] = [];
    for (const chatId of this.#chats) {
      const histories = new Map<Player, ReadableMessage[]>();
      const members = this.#membersOf(chatId).filter(
        ({ players }) => chatId !== this.#groupId || inside.has(players[0]!.device.userId),
      );
      await Promise.all(
        members.flatMap((account) =>
          account.players.map(async (player) => {
            try {
              const outcome = await player.attempt('history', () => player.device.transport.history(chatId));
              if (outcome!.result.pendingMaterial) faults.push(`${player.name} waits in ${chatId}`);
              // A member that is missing and one without a value say the same.
              histories.set(player, JSON.parse(JSON.stringify(outcome!.result)));
            } catch (error) {
              faults.push(`${player.name} can't read ${chatId}: ${error}`);
            }
          }),
        ),
      );
      // Only after all histories are read, since each is compared with that of the first device. A
      // device that could not read is already reported and is skipped.
      for (const account of members) {
        for (const player of account.players) {
          const history = histories.get(player);
          if (history)
            faults.push(...this.#compare(chatId, account, player, history, histories.get(this.#players[0]!)));
        }
      }
    }
    return faults;
  }

  /**
   * Checks a history against what was sent and then, for accounts that never left, message by
   * message against the reference.
   */
  #compare(
    chatId: string,
    account: Account,
    player: Player,
    history: ReadableMessage[],
    reference: ReadableMessage[] = [],
  ): string[] {
    const faults: string[] = [];
    const byId = new Map(history.map((message) => [message.messageId, message]));
    if (byId.size !== history.length) faults.push(`${player.name} shows messages twice`);
    for (const [messageId, { texts, isDone, isCancelled, readers, chatId: sentTo }] of this.#sent) {
      if (sentTo !== chatId) continue;
      const found = byId.get(messageId);
      // Missing is wrong only if the service is said to have it and the account was a reader when
      // it was sent. One that is found without isDone is fine.
      if (!found && isDone && readers.includes(account)) {
        faults.push(`${player.name} lacks «${[...texts]}» (${messageId})`);
      }
      if (found && isCancelled) faults.push(`${player.name} has «${[...texts]}», which was cancelled`);
      if (found && !found.deletedAt && !texts.has(found.textSource)) {
        faults.push(`${player.name} shows ${messageId} as «${found.textSource}»`);
      }
    }
    // A copy has an id of its own that #sent doesn't know; its forward field tells it from a stray
    // message.
    const unknown = history.filter(({ messageId, forward }) => !this.#sent.has(messageId) && !forward);
    if (unknown.length) faults.push(`${player.name} shows what nobody wrote`);
    const copies = history.filter(({ forward }) => forward).length;
    if (copies > this.#forwards) faults.push(`${player.name} shows copies twice`);
    // Accounts that come and go may rightly have gaps, which would shift the positions compared
    // below.
    if (!this.#wasAlwaysIn(account)) return faults;
    reference.forEach((message, index) => {
      const own = history[index];
      if (isDeepStrictEqual(message, own)) return;
      // Fields of both sides, so that one present only here is reported too. If there is no
      // message at this place, own is undefined and each field with a value differs.
      const fields = Object.keys({ ...message, ...own }) as (keyof ReadableMessage)[];
      const differences = fields
        .filter((field) => !isDeepStrictEqual(message[field], own?.[field]))
        .map((field) => `${field}: ${JSON.stringify(own?.[field])} for ${JSON.stringify(message[field])}`);
      faults.push(`${player.name} differs in ${chatId} at ${index}: ${differences.join(', ')}`);
    });
    // The loop above runs over the reference and says nothing of extra messages: with 12 here and
    // 10 there it compares 10.
    if (history.length !== reference.length) {
      faults.push(`${player.name} has ${history.length} for ${reference.length} messages in ${chatId}`);
    }
    return faults;
  }

  #wasAlwaysIn = (account: Account) => this.#accounts.indexOf(account) < 2;
}

const isCancellation = (error: unknown) => /SEND_CANCELLED|Отправка отменена/.test((error as Error).message);

const end = Date.now() + minutes * 60_000;
// A background task can fail before #rage awaits it. Without a handler Node would end the process;
// so the failure is printed here and still thrown at the await.
process.on('unhandledRejection', (error) => console.log('unhandled', error));
for (let seed = firstSeed; Date.now() < end; seed++) {
  const started = Date.now();
  try {
    await new Storm(seed).run();
    console.log(`seed ${seed}: fine after ${Math.round((Date.now() - started) / 1000)} s`);
  } catch (error) {
    console.log(`seed ${seed}: ${error instanceof Error ? error.stack : error}`);
    // Kept when later seeds are fine, and used by process.exit() at the end, which also doesn't
    // wait for timers or connections still open.
    process.exitCode = 1;
    if (!process.env['STORM_GO_ON']) break;
  }
}
process.exit();
