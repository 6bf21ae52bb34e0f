/*
 * Fetches the public card of an invitation and checks cards from any source. A fetched card is
 * built from the newer or older member names of the answer and then passes the same validator as a
 * stored one. A failed request, unreadable answer or bad card gives null when fetching, while the
 * validator itself throws. Only the avatar may fail without losing the card.
 */
import { type InviteKind, publicInviteAvatarPath } from '../links/invite-avatar';
import { parsePublicInviteLink } from '../links/public-invite';
import { ANONYMOUS_REQUEST, bounded } from './bounded-response';
import { inlineImage, isInlineImage, isPictureType, PREVIEW_IMAGE_LIMIT } from './inline-image';
import { cutText } from './link-preview';

const ANSWER_LIMIT = 65_536;
const FETCH_TIMEOUT_MS = 4000;
const MAX_NAME_LENGTH = 300;
const MAX_DESCRIPTION_LENGTH = 1000;

/** The public card of an invitation to a community or group, as sent with a message. */
export interface InvitePreview {
  version: 1;
  url: string;
  kind: InviteKind;
  name: string;
  description: string | null;
  memberCount: number;
  /** A data URL. */
  avatar?: string;
}

/**
 * Null and undefined mean that there is no card. Anything else must match fully or it throws; a
 * primitive such as true fails at `version`. The result is a new object, so unknown members are
 * left behind.
 */
export function validateNadriPreview(value: unknown): InvitePreview | undefined {
  if (value == null) return undefined;
  const { version, url, kind, name, description, memberCount, avatar } = value as Record<string, unknown>;
  if (
    version !== 1 ||
    typeof url !== 'string' ||
    !parsePublicInviteLink(url) ||
    (kind !== 'community' && kind !== 'group') ||
    typeof name !== 'string' ||
    name.length > MAX_NAME_LENGTH ||
    !name.trim() ||
    !(
      description === null ||
      (typeof description === 'string' && description.length <= MAX_DESCRIPTION_LENGTH)
    ) ||
    typeof memberCount !== 'number' ||
    !Number.isSafeInteger(memberCount) ||
    memberCount < 0 ||
    !(avatar === undefined || isInlineImage(avatar))
  ) {
    throw new Error('SECURITY_NADRI_PREVIEW');
  }
  // Spreading undefined adds nothing, so a card without an avatar has no such key.
  return { version, url, kind, name, description, memberCount, ...(avatar && { avatar }) };
}

/** Requests an invitation's public card. The request contains nothing but the invitation. */
export async function fetchNadriPreview(url: string, apiOrigin: string): Promise<InvitePreview | null> {
  const token = parsePublicInviteLink(url);
  if (!token) return null;
  const abort = new AbortController();
  // One timer covers both requests and the reading of their bodies. If the card took 3 seconds,
  // the avatar has 1 left, and running out then costs only the avatar.
  const timer = setTimeout(() => abort.abort(), FETCH_TIMEOUT_MS);
  const options = { ...ANONYMOUS_REQUEST, signal: abort.signal };
  const get = (path: string) => fetch(apiOrigin + path, options);
  try {
    const bytes = await bounded(await get(`/public/invites/${encodeURIComponent(token)}`), ANSWER_LIMIT);
    const answer = JSON.parse(new TextDecoder().decode(bytes));
    const invite = answer.status === 'active' && answer.invite;
    if (!invite) return null;

    // Older answers name no kind and are about communities, so everything but 'group' counts as
    // one.
    const kind: InviteKind = invite.kind === 'group' ? 'group' : 'community';
    const description = invite.description ?? invite.communityDescription;
    const avatarPath = publicInviteAvatarPath(invite.avatar ?? invite.communityAvatar, kind);
    // Long texts are cut to fit, for example a name of 400 letters to 300, but the member count is
    // passed on as it came, so 1.5 makes the validator refuse the whole card.
    const preview = {
      version: 1,
      url,
      kind,
      name: cutText(String(invite.name ?? invite.communityName ?? ''), MAX_NAME_LENGTH),
      description: typeof description === 'string' ? cutText(description, MAX_DESCRIPTION_LENGTH) : null,
      memberCount: invite.memberCount,
      avatar: avatarPath ? await readAvatar(() => get(`${avatarPath}?preview=invite`)) : undefined,
    };
    return validateNadriPreview(preview) ?? null;
  } catch {
    return null;
  } finally {
    clearTimeout(timer);
  }
}

async function readAvatar(request: () => Promise<Response>): Promise<string | undefined> {
  try {
    const response = await request();
    // 'image/png;x' becomes 'image/png', and a missing header becomes an empty type.
    const mediaType = response.headers.get('content-type')?.split(';', 1)[0] ?? '';
    if (isPictureType(mediaType)) {
      return inlineImage(mediaType, await bounded(response, PREVIEW_IMAGE_LIMIT));
    }
    // The unread body is cancelled so that it doesn't hold the connection.
    await response.body?.cancel();
  } catch {
    // A card without its avatar is still useful.
  }
  return undefined;
}
