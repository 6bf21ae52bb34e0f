/*
 * Turns operations on users, contacts and privacy settings into requests through the methods
 * inherited from `ApiClient`. Most answers pass through `readAnswer` with a record that describes
 * the expected shape; those typed `unknown` are handed on as they come. Ids and names are encoded
 * before they enter a path.
 */
import { ApiClient } from './api-client';
import { listIn, type Read, readAnswer, record } from './reading';
import { type Connection, fileForm, type HeaderMap, segment, sendForm } from './request';
import { parseResponse } from './response';
import {
  contact,
  type OwnProfile,
  ownProfile,
  type PrivacySettings,
  type PublicProfile,
  privacySettings,
  publicProfile,
  type User,
} from './user-records';

export type ProfileChanges = Partial<
  Pick<User, 'username' | 'firstName' | 'lastName' | 'phone' | 'displayNameMode'>
>;

/**
 * The status can be absent as well as null: absent means a decision unknown here, so callers must
 * not treat the two alike.
 */
type ContactAnswer = Read<typeof contact>;

export class UsersClient extends ApiClient {
  getProfile(): Promise<OwnProfile> {
    return readAnswer(ownProfile, this.get('/users/me'));
  }

  getPublicProfile(userId: string, source?: string): Promise<PublicProfile> {
    // An empty source counts as none, and the parameter is left out altogether.
    const suffix = source ? `?source=${encodeURIComponent(source)}` : '';
    return readAnswer(publicProfile, this.get(`/users/${segment(userId)}/profile${suffix}`));
  }

  getByUsername(username: string): Promise<PublicProfile> {
    return readAnswer(publicProfile, this.get(`/users/by-username/${segment(username)}`));
  }

  updateProfile(changes: ProfileChanges): Promise<OwnProfile> {
    return readAnswer(ownProfile, this.patch('/users/me', changes));
  }

  uploadAvatar(file: Blob): Promise<OwnProfile> {
    // `sendForm` takes the base URL, headers and connection from this client and yields a raw
    // `Response`. `parseResponse` is therefore needed to get the JSON out and to turn an error
    // status into an `ApiError`.
    return readAnswer(ownProfile, sendForm(this, '/users/me/avatar', fileForm(file)).then(parseResponse));
  }

  removeAvatar(): Promise<OwnProfile> {
    return readAnswer(ownProfile, this.delete('/users/me/avatar'));
  }

  getPrivacySettings(): Promise<Partial<PrivacySettings>> {
    return readAnswer(privacySettings, this.get('/users/me/privacy'));
  }

  /**
   * Takes the complete set, although `getPrivacySettings` may return only part of it: a caller
   * needs a value for every setting before saving.
   */
  updatePrivacySettings(settings: PrivacySettings): Promise<unknown> {
    return this.patch('/users/me/privacy', settings);
  }

  searchUsers(text: string): Promise<{ users: PublicProfile[] }> {
    const found = record({ users: listIn(publicProfile) });
    // Encoding keeps the text one value: `a&b` goes out as `a%26b` and starts no second parameter.
    return readAnswer(found, this.get(`/users/search?q=${encodeURIComponent(text)}`));
  }

  addContact(userId: string): Promise<ContactAnswer> {
    return readAnswer(contact, this.post(`/contacts/${segment(userId)}`));
  }

  declineContact(userId: string): Promise<ContactAnswer> {
    return readAnswer(contact, this.post(`/contacts/${segment(userId)}/decline`));
  }

  removeContact(userId: string): Promise<unknown> {
    return this.delete(`/contacts/${segment(userId)}`);
  }

  listContacts(): Promise<unknown> {
    return this.get('/contacts');
  }

  checkContact(userId: string): Promise<ContactAnswer> {
    return readAnswer(contact, this.get(`/contacts/${segment(userId)}`));
  }
}

export function createUsersClient(
  baseUrl: string,
  defaultHeaders?: HeaderMap,
  connection?: Connection,
): UsersClient {
  return new UsersClient(baseUrl, defaultHeaders, connection);
}
