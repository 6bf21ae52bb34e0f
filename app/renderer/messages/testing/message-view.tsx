/*
 * Builds what tests of message rows need: a message with defaults, and a component that puts its
 * children inside the contexts that rows read. The mocked actions are created once for the module,
 * so calls add up from test to test unless they are cleared. The media and link preview mocks are
 * new for each view.
 */
import type { ReactNode } from 'react';
import { vi } from 'vitest';
import { type MediaServices, MediaServicesContext } from '../../attachments/media-services';
import type { Message } from '../../content/message';
import { type SignedIn, SignedInContext } from '../../core/account-context';
import type { AccountServices } from '../../core/account-services';
import { LinkPreviewContext } from '../link-preview/link-preview-services';
import { type MessageActions, type MessageView, MessageViewContext } from '../message-view';

/**
 * The id has no default, so each test names its own. The changes are spread last and win over the
 * defaults. The default sender is "anna" and not "me", so the message counts as somebody else's.
 */
export function aMessage(changes: Partial<Message> & Pick<Message, 'id'>): Message {
  return {
    senderId: 'anna',
    senderDisplayName: 'Анна Орлова',
    text: 'Привет',
    contentFormat: 'plain',
    createdAt: '2026-03-01T10:00:00.000Z',
    status: 'sent',
    ...changes,
  };
}

/**
 * Using satisfies checks the object against MessageActions but keeps the mock types, so tests can
 * inspect the calls without a cast.
 */
const actions = {
  toggleSelection: vi.fn(),
  reply: vi.fn(),
  edit: vi.fn(),
  copy: vi.fn(async () => undefined),
  togglePin: vi.fn(),
  toggleReaction: vi.fn(),
  chooseReaction: vi.fn(),
  showReactionAuthors: vi.fn(),
  forward: vi.fn(),
  askToDelete: vi.fn(),
  jumpToQuote: vi.fn(),
  retry: vi.fn(),
  discard: vi.fn(),
  openLink: vi.fn(async () => undefined),
  writeTo: vi.fn(async () => undefined),
} satisfies MessageActions;

/** What rows find around them, for the user "me" in a group. */
export function aMessageView(changes: Partial<MessageView> = {}) {
  const view: MessageView = {
    currentUser: { id: 'me', displayName: 'Анна', avatarUrl: null },
    partnerName: null,
    isProtected: true,
    canSend: true,
    canPin: true,
    canModerate: true,
    displayNames: new Map(),
    // Gives the user back unchanged, so rows show the names and avatars in the test's own data.
    currentProfile: (user) => user,
    profiles: { baseUrl: '', getByUsername: () => Promise.reject(new Error('nobody')) },
    actions,
    ...changes,
  };
  // What hold returns can be called without effect, while peek returns undefined.
  const blobs = { hold: vi.fn(() => () => {}), peek: vi.fn() };
  const media = { blobs, save: vi.fn(async () => true) } as unknown as MediaServices;
  // An empty object behind a cast: code that reads a capability gets undefined.
  const capabilities = {} as SignedIn['platform']['capabilities'];
  const platform = { capabilities, copyText: vi.fn(), openExternal: vi.fn() };
  const linkPreviews = { getLinkPreview: vi.fn(), fetchLocalPreview: vi.fn(), openLink: vi.fn() };
  // biome-ignore lint/correctness/noComponentHookFactories: a test makes one and keeps it
  const Surroundings = ({ children }: { children: ReactNode }) => (
    <SignedInContext value={{ user: { id: 'me' } as never, services: {} as AccountServices, platform }}>
      <MediaServicesContext value={media}>
        <LinkPreviewContext value={linkPreviews}>
          <MessageViewContext value={view}>{children}</MessageViewContext>
        </LinkPreviewContext>
      </MediaServicesContext>
    </SignedInContext>
  );
  // These are the module's actions even if the changes brought others. The rows then use those
  // others, and the mocks returned here record nothing.
  return { actions, media, Surroundings };
}
