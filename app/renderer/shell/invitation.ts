/*
 * Takes an invitation token from its details to the chat or channel behind it, with at most one
 * invitation pending in a store. Opening either loads the preview or goes straight to joining;
 * accepting joins with the details already loaded. Late answers are recognised by comparing the
 * pending object by identity, and a navigation lookup tells whether the user has gone elsewhere
 * meanwhile.
 */
import { ApiError, type CommunitiesClient, type InviteDetails } from '@nadri/api-client';
import { INVITE_TOKEN_PATTERN } from '@nadri/shared/links/public-invite';
import { createStore } from 'zustand/vanilla';
import { userErrorMessage } from '../core/user-error-message';
import type { Navigation } from './window/navigation';

/**
 * A step stores a new object instead of changing the old one, since identity tells whether an
 * answer is still awaited.
 */
export interface PendingInvitation {
  readonly token: string;
  /** Null while it is being loaded, and when it could not be. */
  readonly invite: InviteDetails | null;
  readonly submitting: boolean;
  readonly error: string | null;
  /** The service has refused the invitation itself, not only this attempt. */
  readonly isBad?: boolean;
}

export interface InvitationServices {
  readonly communitiesApi: Pick<CommunitiesClient, 'getInvitePreview' | 'acceptInvite'>;
  readonly navigation: Pick<Navigation, 'openChat' | 'openChannel' | 'showGroupInvitation' | 'beginLookup'>;
}

/**
 * Statuses below 500 that don't count against the invitation: 429 leaves `isBad` false, while 410
 * isn't listed and sets it.
 */
const PASSING_STATUSES = [401, 408, 425, 429];

/** Another invitation would be refused as well. */
const BANNED = 'Unable to join this community';
const BANNED_TEXT =
  'Похоже, модераторы закрыли вам вход. Новое приглашение не поможет: попросите их снять блокировку.';

/**
 * The ban has to be checked first, or its status could mark the invitation as bad. Errors other
 * than an ApiError, such as a lost connection, never do.
 */
function failureOf(error: unknown): Pick<PendingInvitation, 'error' | 'isBad'> {
  if (error instanceof ApiError && error.message === BANNED) return { error: BANNED_TEXT, isBad: false };
  const isBad = error instanceof ApiError && error.status < 500 && !PASSING_STATUSES.includes(error.status);
  return { error: isBad ? refusalTitle(error.message) : userErrorMessage(error), isBad };
}

function refusalTitle(message: string): string {
  if (message.includes('expired')) return 'Приглашение истекло';
  if (message.includes('revoked')) return 'Приглашение отозвано';
  if (/no uses left|exhausted/.test(message)) return 'Лимит приглашения исчерпан';
  return 'Приглашение недоступно';
}

/** The invitation that the user opened last: its details, then the step inside. */
export class Invitation {
  readonly state = createStore<{ readonly pending: PendingInvitation | null }>(() => ({ pending: null }));

  constructor(private readonly services: InvitationServices) {}

  readonly open = async (token: string, accept = false): Promise<void> => {
    // This very object is stored and compared later, so a copy shown here would make the answer
    // look outdated.
    const pending = { token, invite: null, submitting: false, error: null };
    // Links get cut when they are copied.
    if (!INVITE_TOKEN_PATTERN.test(token)) {
      return this.show({ ...pending, error: refusalTitle(''), isBad: true });
    }
    if (accept) return this.join(pending);
    this.show(pending);
    try {
      const { invite } = await this.services.communitiesApi.getInvitePreview(token);
      if (this.isStill(pending)) this.show({ ...pending, invite });
    } catch (error) {
      if (this.isStill(pending)) this.show({ ...pending, ...failureOf(error) });
    }
  };

  readonly accept = async (): Promise<void> => {
    const { pending } = this.state.getState();
    if (pending?.invite && !pending.submitting) await this.join(pending);
  };

  readonly close = (): void => this.show(null);

  private async join(pending: PendingInvitation): Promise<void> {
    // Kept apart from `pending`, which a failure brings back with `submitting` still false.
    const submitted = { ...pending, submitting: true, error: null, isBad: false };
    this.show(submitted);
    // Begun before the request, so that a move made while it runs is noticed.
    const isWanted = this.services.navigation.beginLookup();
    try {
      const { chatId, communityId, targetChannelId } = await this.services.communitiesApi.acceptInvite(
        pending.token,
      );
      if (!this.isStill(submitted)) return;
      // Comes before the check of the lookup, so the invitation closes even if the user is
      // elsewhere by now.
      this.close();
      if (!isWanted()) return;
      if (chatId) this.services.navigation.openChat(chatId);
      else if (communityId) this.services.navigation.openChannel(communityId, targetChannelId ?? undefined);
    } catch (error) {
      if (this.isStill(submitted)) {
        // A failure is not shown to a user who has moved on; the invitation just goes away.
        this.show(isWanted() ? { ...pending, ...failureOf(error) } : null);
      }
    }
  }

  private isStill(pending: PendingInvitation): boolean {
    return this.state.getState().pending === pending;
  }

  private show(pending: PendingInvitation | null): void {
    this.state.setState({ pending });
    // False while the details load and after closing, but still true when joining a loaded group
    // fails.
    this.services.navigation.showGroupInvitation(pending?.invite?.kind === 'group');
  }
}
