/*
 * Resolves a request to its user, chat and device, with each method stricter than the last.
 * `participant` still admits someone who has left, `reader` turns them away, and `device` also
 * demands a device proof.
 */
import type { FastifyRequest } from 'fastify';
import type { ChatDirectory, ChatRow } from '../chats/chat-directory';
import { forbidden, notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import type { DeviceProofs } from './device-proofs';
import type { Groups } from './groups';
import type { Device } from './rosters';

export interface Participant {
  userId: string;
  chat: ChatRow;
  /** The user has left the chat, perhaps while their client was posting there. */
  isFormer: boolean;
}

/** The user and device behind a request to /crypto/chats/:chatId. */
export class ChatAccess {
  constructor(
    private readonly chats: ChatDirectory,
    private readonly groups: Groups,
    private readonly proofs: DeviceProofs,
  ) {}

  participant(request: FastifyRequest): Participant {
    const { userId } = callerOf(request);
    const chat = this.chats.find(pathPart(request, 'chatId'));
    // Current readers are tested first, so someone who left and came back is not treated as
    // former.
    if (chat && this.chats.mayRead(userId, chat.id)) return { userId, chat, isFormer: false };
    if (chat && this.groups.isFormerParticipant(userId, chat.id)) return { userId, chat, isFormer: true };
    // A missing chat and one the user has no part in give the same answer.
    throw notFound('Chat not found');
  }

  reader(request: FastifyRequest): Participant {
    const participant = this.participant(request);
    if (participant.isFormer) throw forbidden('You have left this chat');
    return participant;
  }

  /** A reader's trusted device. */
  device(request: FastifyRequest): { device: Device; chat: ChatRow } {
    const device = this.proofs.require(request);
    const { chat } = this.reader(request);
    // Comes after the reader check, so a device whose user has left cannot renew its claim.
    this.groups.renewClaim(chat.id, device.id);
    return { device, chat };
  }
}
