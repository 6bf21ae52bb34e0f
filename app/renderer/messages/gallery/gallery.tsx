/*
 * Renders a set of sample message texts beside an emoji picker and two mention lists, so that
 * their looks can be compared on one page. Every text runs through MessageMarkdown with mentions
 * computed from the text itself, while the fixed client below stands in for the service that looks
 * up profiles. Links and profile writes are refused, whereas copying really writes to the
 * clipboard. Nothing here keeps state: all data are constants of the module.
 */
import type { ChatParticipant, Mention, PublicProfile } from '@nadri/api-client';
import { PUBLIC_WEB_ORIGIN } from '@nadri/shared/configuration';
import { emojiCatalog } from '../../content/emoji/emoji-catalog';
import EmojiPicker from '../emoji/emoji-picker';
import { MessageMarkdown } from '../markdown/message-markdown';
import { MentionListbox } from '../mention-listbox';
import { MentionText } from '../mention-text';
import styles from './gallery.module.css';

/**
 * A text is also the React key of its bubble, so two equal entries would clash. The position
 * decides the side: entries at odd indexes get `data-own`, so inserting one flips all that follow.
 */
const TEXTS = [
  'Сборка готова. @anna, проверь обновление с **прошлой** версии 🔥 и напиши в `#релиз`.',
  'Нашёл повтор отправки: ключ рождался заново.\n```typescript\nconst item = await outbox.take(chatId)\nawait deliver(item.clientEventId, item) // раз\n```',
  '# План\n## На четверг\n1. Собрать *всё*\n2. ~~Проспать~~\n   - и ещё раз\n   - проверить\n\n> Сначала проверка,\n> потом выпуск\n***\nСсылка: https://example.org/a_b?c=1, [https://bank.example](https://other.example)',
  'Таблица остаётся как есть:\n\n| a | b |\n|---|---|\n\n\n\nИ три пустые строки выше',
  '🎉🔥👍',
  `${PUBLIC_WEB_ORIGIN}/u/anna и ${PUBLIC_WEB_ORIGIN}/u/nobody`,
  `Длинноеслово${'оооо'.repeat(40)}`,
  `\`\`\`\n${'широкая строка кода '.repeat(8)}\n\`\`\``,
];

/**
 * Both display names begin with «Иг», which the query of the first list repeats in lower case; the
 * second list gets an empty query.
 */
const participants: ChatParticipant[] = [
  { userId: '1', username: 'igor', displayName: 'Игорь Лебедев', avatarUrl: null, role: 'admin' },
  { userId: '2', username: 'ignat.r', displayName: 'Игнат Рощин', avatarUrl: null, role: 'member' },
];

const client = {
  baseUrl: '',
  // One text links to both /u/anna and /u/nobody, so a profile that exists and one that fails can
  // be seen side by side.
  getByUsername: async (username: string) => {
    if (username === 'nobody') throw new Error('not found');
    return { id: username, username, displayName: 'Анна Орлова', avatarUrl: null } as PublicProfile;
  },
};

function mentionsOf(text: string): Mention[] {
  return [...text.matchAll(/@anna/g)].map(({ index }) => ({
    type: 'user',
    userId: 'anna',
    start: index,
    length: 5,
    displayText: '@Анна Орлова',
    sourceText: '@anna',
  }));
}

const copy = (text: string) => navigator.clipboard.writeText(text);
/**
 * Being async, it hands its caller a rejected promise instead of throwing during the click.
 */
const refuse = async () => {
  throw new Error('The gallery opens nothing');
};
const renderMention = (raw: string, mention: Mention) => <MentionText text={raw} mentions={[mention]} />;

// Starts as the module is loaded and is not awaited, so the first drawing may come before the
// catalog.
void emojiCatalog.ensure();

/** Texts in all their forms, for developers: `npx vite -c app/vite.config.ts`, then /messages/gallery/. No build contains it. */
export function Gallery() {
  return (
    <main className={styles.gallery}>
      <div className={styles.column}>
        {TEXTS.map((text, index) => (
          <div key={text} className={styles.bubble} data-own={index % 2 === 1 || undefined}>
            <MessageMarkdown
              text={text}
              copy={copy}
              openLink={refuse}
              mentions={mentionsOf(text)}
              renderMention={renderMention}
              profileClient={client}
              onProfileWrite={refuse}
            />
          </div>
        ))}
      </div>
      <div className={styles.column}>
        <div className={styles.panel}>
          <EmojiPicker recent={['🔥', '👍', '🎉', '❤️', '😂']} onSelect={() => {}} />
        </div>
        <MentionListbox
          participants={participants}
          query="иг"
          activeIndex={0}
          apiBaseUrl=""
          onSelect={() => {}}
        />
        <MentionListbox
          participants={participants}
          query=""
          activeIndex={0}
          apiBaseUrl=""
          onSelect={() => {}}
        />
      </div>
    </main>
  );
}
