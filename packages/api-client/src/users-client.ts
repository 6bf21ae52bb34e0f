import { ApiClient } from './api-client';
import type { User } from './auth-client';
import { listOf, required } from './reading';
import { publicProfile } from './record-readers';
import { type Connection, fileForm, type HeaderMap, segment, sendForm } from './request';
import { parseResponse } from './response';

export type Visibility = 'everyone' | 'contacts' | 'nobody';

export interface PrivacySettings {
  contactVisibility: Visibility;
  nameVisibility: Visibility;
  lastSeenVisibility: Visibility;
  messagePermission: Visibility;
  groupInvitePermission: Visibility;
  communityInvitePermission: Visibility;
  voiceChannelInvitePermission: Visibility;
  voiceProfileVisibility: Visibility;
  callPermission: Visibility;
}

/** The signed-in user's own decision about another user. */
export type ContactStatus = 'active' | 'declined' | 'blocked' | null;

export interface PublicProfile {
  id: string;
  displayName: string;
  username: string | null;
  avatarUrl: string | null;
  firstName?: string | null;
  lastName?: string | null;
  email?: string | null;
  phone?: string | null;
  isSelf: boolean;
  contactStatus: ContactStatus;
  canMessage?: boolean;
  canAddToGroup?: boolean;
}

export type ProfileChanges = Partial<
  Pick<User, 'username' | 'firstName' | 'lastName' | 'phone' | 'displayNameMode'>
>;

interface ContactAnswer {
  status: ContactStatus;
}

export class UsersClient extends ApiClient {
  getProfile(): Promise<User> {
    return this.get('/users/me');
  }

  async getPublicProfile(userId: string, source?: string): Promise<PublicProfile> {
    const suffix = source ? `?source=${encodeURIComponent(source)}` : '';
    return required(publicProfile, await this.get(`/users/${segment(userId)}/profile${suffix}`));
  }

  async getByUsername(username: string): Promise<PublicProfile> {
    return required(publicProfile, await this.get(`/users/by-username/${segment(username)}`));
  }

  updateProfile(changes: ProfileChanges): Promise<User> {
    return this.patch('/users/me', changes);
  }

  async uploadAvatar(file: Blob): Promise<User> {
    return parseResponse(await sendForm(this, '/users/me/avatar', fileForm(file)));
  }

  removeAvatar(): Promise<User> {
    return this.delete('/users/me/avatar');
  }

  getPrivacySettings(): Promise<PrivacySettings> {
    return this.get('/users/me/privacy');
  }

  updatePrivacySettings(settings: PrivacySettings): Promise<unknown> {
    return this.patch('/users/me/privacy', settings);
  }

  async searchUsers(text: string): Promise<{ users: PublicProfile[] }> {
    const answer = await this.get<{ users: unknown } | null>(`/users/search?q=${encodeURIComponent(text)}`);
    return { users: required(listOf(publicProfile), answer?.users) };
  }

  addContact(userId: string): Promise<ContactAnswer> {
    return this.post(`/contacts/${segment(userId)}`);
  }

  declineContact(userId: string): Promise<ContactAnswer> {
    return this.post(`/contacts/${segment(userId)}/decline`);
  }

  removeContact(userId: string): Promise<unknown> {
    return this.delete(`/contacts/${segment(userId)}`);
  }

  listContacts(): Promise<unknown> {
    return this.get('/contacts');
  }

  checkContact(userId: string): Promise<ContactAnswer> {
    return this.get(`/contacts/${segment(userId)}`);
  }
}

export function createUsersClient(
  baseUrl: string,
  defaultHeaders?: HeaderMap,
  connection?: Connection,
): UsersClient {
  return new UsersClient(baseUrl, defaultHeaders, connection);
}
