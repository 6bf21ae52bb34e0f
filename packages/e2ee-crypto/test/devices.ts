import type { CryptoCoreRequest, CryptoCoreResponse } from '../src/core';
import { invokeCore } from '../src/node';

export type Invoke = (request: CryptoCoreRequest) => Promise<CryptoCoreResponse>;

/** A device as its host sees it: an id and the text that the core gave last. */
export class TestDevice {
  private constructor(
    readonly id: string,
    public state: string,
    public publicKey: string,
    private readonly invoke: Invoke,
  ) {}

  static async create(id: string, invoke: Invoke = invokeCore): Promise<TestDevice> {
    const { state, publicKey } = await invoke({ op: 'create_device' });
    return new TestDevice(id, state as string, publicKey as string, invoke);
  }

  /** Runs an operation and keeps its state, as the host does; a refusal throws its text. */
  // biome-ignore lint/suspicious/noExplicitAny: the fields differ from operation to operation
  async run(op: string, fields: Record<string, unknown> = {}): Promise<any> {
    const reply = await this.invoke({ op, state: this.state, ...fields });
    if (reply.error !== undefined) throw new Error(reply.error);
    if (reply.state !== undefined) this.state = reply.state;
    return reply;
  }

  async keyPackage(ttlSeconds = 604_800): Promise<string> {
    return (await this.run('key_package', { identity: this.id, ttlSeconds, retainedRefs: [] })).keyPackage;
  }
}

/** A group in which every device stands at the same event. The first one created it. */
export async function sharedGroup(chatId: string, ids: string[], invoke?: Invoke): Promise<TestDevice[]> {
  const devices = await Promise.all(ids.map((id) => TestDevice.create(id, invoke)));
  const [creator, ...others] = devices as [TestDevice, ...TestDevice[]];
  await creator.run('create_group', { chatId, identity: creator.id });
  for (const [index, device] of others.entries()) {
    const sequence = index + 1;
    const { commit, welcome } = await creator.run('add_member', {
      chatId,
      keyPackage: await device.keyPackage(),
      targetDeviceId: device.id,
    });
    await creator.run('checkpoint', { chatId, sequence });
    for (const earlier of others.slice(0, index))
      await earlier.run('apply_commit', { chatId, commit, sequence });
    await device.run('join', { chatId, welcome, sequence });
  }
  return devices;
}
