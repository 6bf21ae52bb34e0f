import type { MessageSearchPage } from '@nadri/api-client';
import {
  extractLinks,
  type FoundLink,
  type SharedContentCategory,
  searchFragment,
  sharedCategoryOf,
} from '@nadri/shared/chat/message-content';
import { searchForm } from '@nadri/shared/search-form';
import { plainPreview } from './markdown/plain-preview';
import type { MessageAttachment } from './register-encrypted-attachment';

/** One that only this device can read. It is searched here, with results in the form that the service has for plain chats. */
export interface LocalMessage {
  id: string;
  text: string;
  senderId: string;
  senderDisplayName?: string;
  createdAt: string;
  isDeleted?: boolean;
  attachments?: MessageAttachment[];
}

export type MessageSearchResult = MessageSearchPage['results'][number];

interface SharedItemSource {
  messageId: string;
  authorId: string;
  authorDisplayName: string;
  createdAt: string;
}

export type SharedContentItem = SharedItemSource & (MessageAttachment | (FoundLink & { id: string }));

const NAMELESS = 'Пользователь';
const MARKUP = /[*_~`[\n]/;

function newestFirst(messages: readonly LocalMessage[]): LocalMessage[] {
  return messages
    .filter(({ isDeleted, createdAt }) => !isDeleted && createdAt)
    .sort(
      (first, second) => second.createdAt.localeCompare(first.createdAt) || second.id.localeCompare(first.id),
    );
}

/** Reading the markup of a whole chat would take long, so the letters of all words must be there. */
function mayHave(words: readonly string[], text: string): boolean {
  // Within a word there may be the address of a link.
  if (text.includes('](')) return true;
  const letters = searchForm(text).replace(/\P{L}+/gu, '');
  return words.every((word) => letters.includes(word));
}

/** Signs of markup may stand between the words that the reader sees side by side. */
const asRead = (text: string, words: readonly string[]) =>
  MARKUP.test(text) && mayHave(words, text) ? plainPreview(text, Number.POSITIVE_INFINITY) : text;

export function searchMessageFragments(
  messages: readonly LocalMessage[],
  query: string,
): MessageSearchResult[] {
  const needle = searchForm(query.trim());
  if (!needle) return [];
  const words = needle.split(/\P{L}+/u);
  const matches = (text: string) => searchForm(text).includes(needle);
  return newestFirst(messages).flatMap(
    ({ id, text, attachments, senderId, senderDisplayName, createdAt }) => {
      const names = attachments?.map(({ originalName }) => originalName) ?? [];
      const source = [text, ...names].find(matches) ?? asRead(text, words);
      if (!matches(source)) return [];
      const author = { id: senderId, displayName: senderDisplayName || NAMELESS };
      return [{ messageId: id, fragment: searchFragment(source, needle), author, createdAt }];
    },
  );
}

export function groupSharedMedia(
  messages: readonly LocalMessage[],
  category: SharedContentCategory,
): SharedContentItem[] {
  return newestFirst(messages).flatMap((message): SharedContentItem[] => {
    const source: SharedItemSource = {
      messageId: message.id,
      authorId: message.senderId,
      authorDisplayName: message.senderDisplayName || NAMELESS,
      createdAt: message.createdAt,
    };
    if (category === 'links') {
      return extractLinks(message.text).map((link, index) => ({
        ...link,
        id: `${message.id}:${index}`,
        ...source,
      }));
    }
    const attachments = message.attachments?.filter(
      (attachment) => sharedCategoryOf(attachment) === category,
    );
    return (attachments ?? []).map((attachment) => ({ ...attachment, ...source }));
  });
}
