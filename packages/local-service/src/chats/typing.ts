/*
 * Relays typing signals within a chat and keeps one timer per user and chat, so a typist who falls
 * silent is stopped here. The timer, a stop event and a lost connection all end in the same
 * function, which announces a stop only while the entry exists.
 */
import { SECOND } from '../core/time';
import type { Service } from '../service';

/** Receivers keep showing a typist until they get a stop event. */
const SILENCE_ENDS_TYPING = 5 * SECOND;

/** Forwards typing events, and stops them for users who may no longer write. */
export function registerTyping({ realtime, chats }: Service): () => void {
  const typists = new Map<string, { userId: string; chatId: string; timer: NodeJS.Timeout }>();

  const stop = (key: string) => {
    const typist = typists.get(key);
    if (!typist) return;
    const { userId, chatId, timer } = typist;
    clearTimeout(timer);
    typists.delete(key);
    chats.announce(chatId, 'typing:stop', { chatId, userId }, userId);
  };

  realtime.on('typing:start', ({ userId }, { chatId }) => {
    if (typeof chatId !== 'string' || !chats.mayRead(userId, chatId)) return;
    const key = `${userId}:${chatId}`;
    // The five seconds count from the latest start; a repeated start replaces the timer.
    clearTimeout(typists.get(key)?.timer);
    const timer = setTimeout(() => stop(key), SILENCE_ENDS_TYPING);
    typists.set(key, { userId, chatId, timer });
    chats.announce(chatId, 'typing:start', { chatId, userId }, userId);
  });
  realtime.on('typing:stop', ({ userId }, { chatId }) => stop(`${userId}:${chatId}`));
  realtime.onDisconnected(({ userId }) => {
    // Typing goes on while the user has another connection.
    if (realtime.isUserConnected(userId)) return;
    for (const [key, typist] of typists) if (typist.userId === userId) stop(key);
  });

  return () => {
    for (const { timer } of typists.values()) clearTimeout(timer);
  };
}
