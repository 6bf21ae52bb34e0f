import type { CommunitiesClient } from '@nadri/api-client';
import { SingleRun } from '../core/single-run';

type Ids = readonly string[];

interface PinsView {
  show(channelIds: Ids): void;
  fail(error: unknown): void;
}

/** Others may have been pinned or unpinned since these were put in order. */
const inOrder = (pinned: Ids, order: Ids): string[] => [
  ...order.filter((id) => pinned.includes(id)),
  ...pinned.filter((id) => !order.includes(id)),
];

/** The pinned channels of one community: what the service says, in the order in which the user has put them since. */
export class CommunityPins {
  private saved: Ids = [];
  /** The user's order, until the last change has ended. */
  private wanted: Ids = [];
  private lastChange = Promise.resolve();
  private readonly reading = new SingleRun(() => this.read());

  constructor(
    private readonly api: CommunitiesClient,
    private readonly communityId: string,
    private readonly view: PinsView,
  ) {}

  private get shown(): string[] {
    return inOrder(this.saved, this.wanted);
  }

  load(): Promise<void> {
    return this.reading.run();
  }

  private async read(): Promise<void> {
    const before = this.saved;
    const response = await this.api.getPinnedChannels(this.communityId).catch(() => null);
    // The user's own changes in the meantime are newer.
    if (!response || this.saved !== before) return;
    this.saved = response.channelIds;
    this.view.show(this.shown);
  }

  toggle(channelId: string): Promise<void> {
    // As the menu has shown it: chosen once more before the response, it must not be undone.
    const isPinned = this.saved.includes(channelId);
    return this.change(async () => {
      const request = isPinned
        ? this.api.unpinChannel(this.communityId, channelId)
        : this.api.pinChannel(this.communityId, channelId);
      return (await request).channelIds;
    });
  }

  /** Puts a channel in another one's place. */
  async move(channelId: string, targetId: string): Promise<void> {
    const { shown } = this;
    const index = shown.indexOf(targetId);
    if (channelId === targetId || index < 0 || !shown.includes(channelId)) return;
    this.wanted = shown.filter((id) => id !== channelId).toSpliced(index, 0, channelId);
    this.view.show(this.shown);
    await this.change(async () => {
      const order = this.shown;
      await this.api.reorderPinnedChannels(this.communityId, order);
      return inOrder(this.saved, order);
    });
  }

  /** One after the other, since each response replaces all pins. */
  private change(request: () => Promise<Ids>): Promise<void> {
    const change = this.lastChange.then(async () => {
      const saved = await request().catch((error: unknown) => this.view.fail(error));
      if (saved) this.saved = saved;
      if (change === this.lastChange) this.wanted = [];
      this.view.show(this.shown);
      // Perhaps only the answer was lost.
      if (!saved) await this.load();
    });
    this.lastChange = change;
    return change;
  }
}
