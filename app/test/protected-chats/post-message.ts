/*
 * Sends one text message by calling the core and the service directly: it asks for the checkpoint,
 * prepares the message, posts the event and acknowledges it. The order is fixed, as each step
 * needs the result of an earlier one.
 */
import type { Installation } from './installation';

/** Without the checks before each send, which the time of a delivery shows already. */
export async function post(device: Installation, chatId: string, text: string): Promise<void> {
  const { transport, userId } = device;
  const [messageId, clientEventId] = [crypto.randomUUID(), crypto.randomUUID()];
  const content = { contentVersion: 1, kind: 'message', textSource: text, contentFormat: 'plain' };
  const payload = { ...content, chatId, senderUserId: userId, messageId, clientEventId };
  const { sequence, epoch } = await device.run('get_checkpoint', { chatId });
  // The same position goes into the preparation and into the event, so both name the sequence and
  // epoch of one checkpoint.
  const position = { expectedSequence: sequence, expectedEpoch: epoch };
  const { pending } = await device.run('prepare_send', {
    chatId,
    payload,
    messageId,
    clientEventId,
    ...position,
  });
  const event = {
    kind: 'application',
    bytes: pending.bytes,
    clientEventId,
    ...position,
    deferredEnvelopes: [],
    attachmentObjectIds: [],
    applicationKind: 'message',
    messageId,
    targetMessageId: null,
    targetSequence: null,
    moderation: false,
  };
  const accepted = await transport.request('POST', `/crypto/chats/${chatId}/events`, event, true);
  // Reached only when the service has accepted the event; if the request throws, the send stays
  // unacknowledged.
  await device.run('ack_send', { chatId, clientEventId, ...accepted });
}
