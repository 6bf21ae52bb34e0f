/*
 * Shows a message's reactions as a row of buttons, each with a few faces, the emoji and the count.
 * A click doesn't toggle the reaction; it passes the message id and the reaction to
 * showReactionAuthors, which comes from the message view.
 */
import type { Reaction } from '@nadri/api-client';
import { absoluteApiUrl } from '../../core/service-url';
import { UserAvatar } from '../../ui/user-avatar';
import { EmojiGlyph } from '../emoji/emoji-glyph';
import { useMessageView } from '../message-view';
import styles from './reactions-strip.module.css';

/**
 * Limits the faces, not the number: a reaction with five users and a count of 5 shows three faces
 * and "5".
 */
const SHOWN_FACES = 3;

interface ReactionsStripProps {
  messageId: string;
  reactions: readonly Reaction[];
  own: boolean;
}

export function ReactionsStrip({ messageId, reactions, own }: ReactionsStripProps) {
  const { currentUser, currentProfile, actions } = useMessageView();
  return (
    <div data-slot="reactions" data-own={own || undefined} className={styles.strip}>
      {reactions.map((reaction) => {
        const { emoji, count, me, users } = reaction;
        // The list of users may be empty although the current user has reacted; their own face is
        // shown then. With an empty list and no reaction of their own, there are no faces and the
        // span is left out.
        const authors =
          users.length === 0 && me ? [currentUser] : users.slice(0, SHOWN_FACES).map(currentProfile);
        return (
          <button
            key={emoji}
            type="button"
            aria-pressed={me}
            aria-label={`${emoji}: ${count}. Показать участников`}
            className={styles.reaction}
            onClick={() => actions.showReactionAuthors(messageId, reaction)}
          >
            {authors.length > 0 && (
              <span className={styles.faces} aria-hidden="true">
                {authors.map(({ id, displayName, avatarUrl }) => (
                  <UserAvatar
                    key={id}
                    userId={id}
                    avatarUrl={absoluteApiUrl(avatarUrl)}
                    label={displayName}
                    size="sm"
                  />
                ))}
              </span>
            )}
            <EmojiGlyph emoji={emoji} className={styles.emoji} />
            {count}
          </button>
        );
      })}
    </div>
  );
}
