/*
 * Drives a crypto store through numbered operations whose inputs follow from the number alone, so
 * a process that takes over after a kill can rebuild what the store should hold. `run` and
 * `receiveBatch` change the store; `countSteps` and `countBatches` read it back, check it and
 * return the number to go on with. A store belongs to one of the two modes, since both number
 * their messages from 1.
 */
import type { PendingAttachmentUpload } from '@nadri/shared/e2ee/crypto-record';
import type { HistoryMessage } from '@nadri/shared/e2ee/message-actions';
import type { DesktopCryptoStore } from '../desktop-crypto-store';

/**
 * The padding keeps the UUID form: id(12) ends in -000000000012.
 */
const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const userId = id(1);
const chatId = id(2);
/**
 * Must equal the number of operations in `run`; the offsets 0 to 4 that `countSteps` returns
 * follow their order.
 */
const STEPS = 5;
const BATCH = 8;
const PLAINTEXT_SIZE = 50_000;

/**
 * The text's length depends on the sequence (300 letters for message 3), so a text that is cut
 * short or belongs to another message doesn't match.
 */
const messageOf = (sequence: number) => ({
  contentVersion: 1,
  kind: 'message',
  clientEventId: id(sequence),
  messageId: `m${sequence}`,
  chatId,
  senderUserId: userId,
  textSource: 'Ж'.repeat(sequence * 100),
  contentFormat: 'plain',
});

function receivedEvent(sequence: number) {
  const message = messageOf(sequence);
  return {
    chatId,
    bytes: JSON.stringify(message),
    sequence,
    expectedClientEventId: message.clientEventId,
    senderUserId: userId,
  };
}

/**
 * The order of the keys matters here: `countSteps` compares an upload with this object as JSON
 * text.
 */
export function uploadOf(sequence: number, chat = chatId) {
  const envelope = {
    objectId: id(sequence),
    chatId: chat,
    algorithm: 'secretstream-xchacha20poly1305',
    formatVersion: 1,
    chunkFormatVersion: 1,
    fileKey: `${'A'.repeat(43)}=`,
    header: 'A'.repeat(32),
    plaintextSize: PLAINTEXT_SIZE,
    plaintextSha256: 'a'.repeat(64),
    ciphertextSize: PLAINTEXT_SIZE + 17,
    ciphertextSha256: 'a'.repeat(64),
    originalName: '',
    mimeType: '',
    type: 'file',
    displayMode: 'file',
  };
  // The fill is one byte, so it repeats after 256 sequences.
  const ciphertext = Buffer.alloc(envelope.ciphertextSize, sequence).toString('base64');
  const { messageId, textSource, contentFormat } = messageOf(sequence);
  const objects = [{ envelope, ciphertext }];
  return { chatId: chat, messageId, textSource, contentFormat, attachments: [envelope], objects };
}

/**
 * A message with an attachment is uploaded, sent, accepted and cleared away, then another one is received, and so on.
 * Every step leaves the store in a state that only it can have left.
 */
export class MessageCycle {
  constructor(private readonly store: DesktopCryptoStore) {}

  /** Carries out the step of that number, counted from 0. */
  async run(step: number): Promise<void> {
    // A cycle takes two sequences, an odd one to send and the next to receive. Step 7 is in cycle
    // 1, so it works on sequence 3, and 7 % 5 = 2 picks `ack_send`; step 9 receives sequence 4.
    const sequence = Math.floor(step / STEPS) * 2 + 1;
    const sent = messageOf(sequence);
    const { clientEventId, messageId } = sent;
    const operations: [string, object][] = [
      ['attachment_upload_set', { pending: uploadOf(sequence) }],
      ['prepare_send', { chatId, clientEventId, messageId, payload: sent }],
      ['ack_send', { chatId, clientEventId, sequence }],
      ['attachment_upload_clear', { messageId }],
      ['receive', receivedEvent(sequence + 1)],
    ];
    const [op, input] = operations[step % STEPS] ?? ['', {}];
    await this.#invoke(op, input);
  }

  async receiveBatch(batch: number): Promise<void> {
    // Batch 2 brings the sequences 17 to 24.
    const events = Array.from({ length: BATCH }, (_, index) => receivedEvent(batch * BATCH + index + 1));
    await this.#invoke('receive_batch', { chatId, events });
  }

  /** How many whole batches the store has received. Fails when it holds a part of one. */
  async countBatches(): Promise<number> {
    await this.#invoke('identity');
    const messages = (await this.#invoke('get_history', { chatId })).messages as HistoryMessage[];
    if (messages.length % BATCH !== 0) throw new Error(`${messages.length} messages are no whole batches`);
    return messages.length / BATCH;
  }

  /** How many steps the store has carried out. Fails when it holds anything that isn't whole. */
  async countSteps(): Promise<number> {
    await this.#invoke('identity');
    const messages = (await this.#invoke('get_history', { chatId })).messages as HistoryMessage[];
    const pendingSend = (await this.#invoke('pending_send')).pending as { messageId: string } | null;
    const upload = (await this.#invoke('attachment_upload_get', { chatId }))
      .pending as PendingAttachmentUpload | null;

    for (const [index, { sequence, textSource }] of messages.entries()) {
      if (sequence !== index + 1 || textSource !== messageOf(sequence).textSource) {
        throw new Error(`Message ${index + 1} is damaged`);
      }
    }
    // Holds for both halves of a cycle: with 4 messages the next to send is 5, and with 5 messages
    // it is 5 that may still have its upload.
    const cycle = Math.floor(messages.length / 2);
    const expected = uploadOf(cycle * 2 + 1);
    if (upload && JSON.stringify(upload) !== JSON.stringify(expected))
      throw new Error('The upload is damaged');
    // The upload is set before the send is prepared and cleared after it is accepted, so a pending
    // send without one can't come from these steps.
    if (pendingSend && (pendingSend.messageId !== expected.messageId || !upload)) {
      throw new Error('The pending send is another one');
    }
    // An odd count means the send was accepted but nothing received since. 3 messages with the
    // upload still there give 1 * 5 + 3 = 8, and step 8 clears that upload.
    const isSent = messages.length % 2 === 1;
    if (isSent) return cycle * STEPS + (upload ? 3 : 4);
    return cycle * STEPS + (pendingSend ? 2 : upload ? 1 : 0);
  }

  #invoke(op: string, input: object = {}): Promise<Record<string, unknown>> {
    return this.store.invoke(userId, op, input as Record<string, unknown>);
  }
}
