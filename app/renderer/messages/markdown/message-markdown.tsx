/*
 * Draws a message's markdown source as React elements. The text and its mentions go into a
 * MarkedText, whose marked form is parsed into a tree. Nodes and Node walk that tree by calling
 * each other, and text ends in MarkedNode and Run. Strings in the tree still come from the marked
 * form, so they pass through `restore` or `split` of the same MarkedText before they are shown.
 * That object, the callbacks and the emoji style reach every depth through DrawingContext, so
 * these parts work only below MessageMarkdown.
 */
import type { Mention } from '@nadri/api-client';
import { createContext, Fragment, memo, type ReactNode, useContext, useMemo, useState } from 'react';
import { withoutDirectionMarks } from '../../content/direction-marks';
import { countEmoji, isEmojiOnlyText } from '../../content/emoji/emoji-text';
import type { ProfileLinkClient } from '../../content/linked-profiles';
import type { MarkdownNode } from '../../content/markdown/document';
import { MarkedText } from '../../content/markdown/mention-markers';
import { parseMessageMarkdownSource } from '../../content/markdown/reader';
import { collectProfileLinkUsernames } from '../../content/profile-links';
import { EmojiText, MAX_EMOJI_PICTURES } from '../emoji/emoji-text';
import { longText } from '../long-text';
import { MAX_PROFILE_CARDS, ProfileLinkCard } from '../profile-link-card';
import { MessageCodeBlock } from './message-code-block';
import { MessageLink, type OpenLink } from './message-link';
import styles from './message-markdown.module.css';

interface MessageMarkdownProps {
  text: string;
  copy: (text: string) => Promise<unknown>;
  /** Opens a link outside the page; a refusal is shown under the text. */
  openLink?: OpenLink;
  mentions?: readonly Mention[];
  renderMention?: (raw: string, mention: Mention) => ReactNode;
  /** With both of these, cards for linked profiles follow the text. */
  profileClient?: ProfileLinkClient;
  onProfileWrite?: (username: string) => Promise<unknown>;
}

/**
 * One shared array: a `[]` as the default would be a new value on each render, and the text would
 * be parsed again each time.
 */
const NO_MENTIONS: readonly Mention[] = [];

interface Drawing {
  marked: MarkedText;
  copy: MessageMarkdownProps['copy'];
  openLink: ((url: string) => void) | undefined;
  renderMention: MessageMarkdownProps['renderMention'];
  emoji: 'plain' | 'pictures' | 'large';
}

const DrawingContext = createContext<Drawing | null>(null);

export const MessageMarkdown = memo(function MessageMarkdown({
  text,
  copy,
  openLink,
  mentions = NO_MENTIONS,
  renderMention,
  profileClient,
  onProfileWrite,
}: MessageMarkdownProps) {
  const [isRefused, setRefused] = useState(false);
  // The tree and its MarkedText are made together, because strings of the tree can only be
  // restored by the object whose text was parsed. The notice about a refused link redraws the
  // message without parsing it again.
  const { marked, document, usernames, emoji } = useMemo(() => {
    const marked = new MarkedText(text, mentions);
    const document = parseMessageMarkdownSource(marked.text);
    return {
      marked,
      document,
      usernames: collectProfileLinkUsernames(document).slice(0, MAX_PROFILE_CARDS),
      emoji: emojiOf(text, document),
    };
  }, [text, mentions]);

  const drawing = useMemo<Drawing>(() => {
    // Without `openLink` this stays undefined. Otherwise the returned promise never rejects, so a
    // caller may ignore it.
    const open =
      openLink &&
      (async (url: string) => {
        // A new attempt takes away the notice of the one before.
        setRefused(false);
        try {
          await openLink(url);
        } catch {
          // Every failure ends here and shows the same notice, whatever its reason.
          setRefused(true);
        }
      });
    return { marked, copy, openLink: open, renderMention, emoji };
  }, [marked, copy, openLink, renderMention, emoji]);

  return (
    <DrawingContext value={drawing}>
      <div className={styles.text} data-emoji={emoji}>
        <Nodes nodes={document.content} />
      </div>
      {isRefused && (
        <p role="alert" className={styles.refusal}>
          Эту ссылку нельзя открыть из приложения.
        </p>
      )}
      {profileClient && onProfileWrite && usernames.length > 0 && (
        <div className={styles.profiles}>
          {usernames.map((username) => (
            <ProfileLinkCard
              key={username}
              username={username}
              client={profileClient}
              onWrite={onProfileWrite}
            />
          ))}
        </div>
      )}
    </DrawingContext>
  );
});

function emojiOf(text: string, { content = [] }: MarkdownNode): Drawing['emoji'] {
  // Counting to one above the maximum is enough to tell a text with exactly the maximum, which
  // keeps its pictures, from one with more, which gets none.
  if (countEmoji(text, MAX_EMOJI_PICTURES + 1) > MAX_EMOJI_PICTURES) return 'plain';
  // Two lines of emoji with a blank line between them are more than one node, so they get pictures
  // of the usual size.
  return content.length === 1 && content[0]?.type === 'paragraph' && isEmojiOnlyText(text)
    ? 'large'
    : 'pictures';
}

function useDrawing(): Drawing {
  const drawing = useContext(DrawingContext);
  if (!drawing) throw new Error('Markdown is drawn inside a message');
  return drawing;
}

/** Draws neighbouring pieces of the same link as one link. */
function Nodes({ nodes = [] }: { nodes?: readonly MarkdownNode[] }) {
  const drawn: ReactNode[] = [];
  for (let index = 0; index < nodes.length; index += 1) {
    const link = linkOf(nodes[index]);
    const first = index;
    // Marks are compared as objects, not by address: neighbouring links to the same address stay
    // apart unless they share one mark. For a plain piece and a bold one under one link, then a
    // plain text, `index` moves from 0 to 1, the slice is 0 to 2, and the text follows with key 2.
    // Past the end, `linkOf` gets undefined and the loop stops.
    while (link && linkOf(nodes[index + 1]) === link) index += 1;
    drawn.push(
      link ? (
        <LinkedNodes key={first} href={link.attrs?.href ?? ''} nodes={nodes.slice(first, index + 1)} />
      ) : (
        <Node key={first} node={nodes[index]!} />
      ),
    );
  }
  return drawn;
}

function linkOf(node: MarkdownNode | undefined) {
  return node?.marks?.find(({ type }) => type === 'link');
}

function LinkedNodes({ href, nodes }: { href: string; nodes: readonly MarkdownNode[] }) {
  // The pieces go straight to MarkedNode. Nodes would find the same link on them and come back
  // here without end.
  const { marked, openLink } = useDrawing();
  // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of a text have no other identity
  const content = nodes.map((node, index) => <MarkedNode key={index} node={node} />);
  // The label joins the text of all pieces, so bold or italic parts inside the link don't cut it
  // short.
  const label = marked.restore(nodes.map(({ text = '' }) => text).join(''));
  return (
    <MessageLink href={marked.restore(href)} label={label} openLink={openLink}>
      {content}
    </MessageLink>
  );
}

const LEVELS = ['h1', 'h2', 'h3', 'h4', 'h5', 'h6'] as const;

function Node({ node }: { node: MarkdownNode }) {
  const { marked, copy } = useDrawing();
  const { type, attrs, content = [] } = node;
  // This is only an element so far. For types that don't return it, such as a code block, Nodes
  // never runs.
  const children = <Nodes nodes={content} />;
  switch (type) {
    case 'text':
      return <MarkedNode node={node} />;
    case 'paragraph':
      // An empty paragraph would have no height, so a line break holds its line open.
      return <p>{content.length > 0 ? children : <br />}</p>;
    case 'sourceBlankLines':
      return <div aria-hidden="true" style={{ height: `${attrs?.lines ?? 1}lh` }} />;
    case 'hardBreak':
      return <br />;
    case 'heading': {
      // Levels count from 1: level 3 reads `LEVELS[2]`, which is `h3`. A level outside 1 to 6
      // becomes `h6`.
      const Heading = LEVELS[(attrs?.level ?? 1) - 1] ?? 'h6';
      return <Heading>{children}</Heading>;
    }
    case 'bulletList':
      return <ul>{children}</ul>;
    case 'orderedList': {
      // The last number decides how much room is needed: a list of 5 items from 98 ends at 102,
      // which has three digits, so `more` is 1 and the padding grows by 1ch.
      const start = attrs?.start ?? 1;
      // The style sheet leaves room for two digits.
      const more = `${start + content.length - 1}`.length - 2;
      return (
        <ol start={start} style={more > 0 ? { paddingLeft: `calc(1.7em + ${more}ch)` } : undefined}>
          {children}
        </ol>
      );
    }
    case 'listItem':
      return <li>{children}</li>;
    case 'blockquote':
      return <blockquote>{children}</blockquote>;
    case 'horizontalRule':
      return <hr />;
    // Code is restored to a string and doesn't go through Run, so mentions in it don't reach
    // `renderMention`.
    case 'codeBlock':
      return (
        <MessageCodeBlock
          code={marked.restore(content[0]?.text ?? '')}
          language={marked.restore(attrs?.language ?? '')}
          copy={copy}
        />
      );
    // A node of another type gets no element of its own, but its content is still drawn.
    default:
      return children;
  }
}

/**
 * There is no entry for `link`, so MarkedNode has to skip that mark before it looks here.
 */
const WRAPPERS = { code: 'code', bold: 'strong', italic: 'em', strike: 's' } as const;

/** A piece of text with all its marks except the link. */
function MarkedNode({ node }: { node: MarkdownNode }) {
  const { text = '', marks = [] } = node;
  const { marked } = useDrawing();
  const isCode = marks.some(({ type }) => type === 'code');
  // In an address, reversed letters would name another site.
  const shown = linkOf(node) ? withoutDirectionMarks(text) : text;
  let drawn: ReactNode = isCode ? longText(marked.restore(shown)) : <Run text={shown} />;
  // Each mark wraps what is drawn so far, so the first one ends up innermost: bold, then italic
  // gives `em` around `strong`.
  for (const { type } of marks) {
    if (type === 'link') continue;
    const Wrapper = WRAPPERS[type];
    drawn = <Wrapper>{drawn}</Wrapper>;
  }
  return drawn;
}

function Run({ text }: { text: string }) {
  const { marked, renderMention, emoji } = useDrawing();
  const draw = (piece: string) =>
    emoji === 'plain' ? longText(piece) : <EmojiText text={piece} large={emoji === 'large'} />;
  // A mention is handed on with only its own raw text, so its range is moved to start at 0 and
  // cover all of it. The raw text stands in when `renderMention` is missing or returns null.
  return marked.split(text).map((piece, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of a text have no other identity
    <Fragment key={index}>
      {typeof piece === 'string'
        ? draw(piece)
        : (renderMention?.(piece.raw, { ...piece.mention, start: 0, length: piece.raw.length }) ?? piece.raw)}
    </Fragment>
  ));
}
