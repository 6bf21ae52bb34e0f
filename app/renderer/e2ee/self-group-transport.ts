/*
 * Offers syncing, reading and writing of the account's own group without building the chat or
 * recovery parts.
 */
import { DeviceLink } from './device-link';
import { Facade, method } from './facade';
import { createGroupLog } from './groups/group-log';
import { SelfGroup } from './groups/self-group';

/** Drafts as all devices of the account have them. */
export class SelfGroupTransport extends Facade<SelfGroup> {
  constructor(...place: ConstructorParameters<typeof DeviceLink>) {
    // Kept in a variable because the group and its log must share one link.
    const link = new DeviceLink(...place);
    super(new SelfGroup(link, createGroupLog(link)));
  }

  readonly syncSelf = method(this.parts, 'syncSelf');
  readonly read = method(this.parts, 'read');
  readonly write = method(this.parts, 'write');
}
