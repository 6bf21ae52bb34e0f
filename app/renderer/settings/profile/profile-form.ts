import { ApiError, type OwnProfile, type PrivacySettings, type ProfileChanges } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import { within } from '../../core/time-limit';
import { userErrorMessage } from '../../core/user-error-message';
import { LatestRunner } from '../latest-runner';
import type { SettingsServices } from '../settings-services';

export type ProfileFields = Required<ProfileChanges>;

const fieldsOf = ({ username, firstName, lastName, phone, displayNameMode }: OwnProfile): ProfileFields => ({
  username,
  firstName,
  lastName,
  phone,
  displayNameMode,
});

export const privacyDefaults: PrivacySettings = {
  contactVisibility: 'contacts',
  nameVisibility: 'everyone',
  lastSeenVisibility: 'everyone',
  messagePermission: 'everyone',
  groupInvitePermission: 'everyone',
  communityInvitePermission: 'everyone',
  voiceChannelInvitePermission: 'everyone',
  voiceProfileVisibility: 'everyone',
  callPermission: 'everyone',
};

const USERNAME = /^[A-Za-z0-9._]{3,32}$/;
export const usernameError = 'Проверьте длину и допустимые символы.';

const USERNAME_TAKEN = 'Это имя пользователя уже занято.';
const NOT_SAVED = 'Настройки профиля и приватности не сохранены.';
const AVATAR_NOT_CHANGED = 'Аватар профиля не изменён.';
const KEPT_CLOSED =
  'Тем временем приватность изменили на другом устройстве. Где выбор разный, действует более строгий: проверьте его.';

/** How long a save waits for one of settings that were closed meanwhile. */
const EARLIER_SAVE_MS = 20_000;

export const isUsernameAllowed = (username: string | null): boolean => !username || USERNAME.test(username);

interface Halves {
  readonly fields: ProfileFields;
  readonly privacy: PrivacySettings;
}

/** What the service has stored, as edited here. Nothing can be edited before it has loaded. */
export interface LoadedProfile extends Halves {
  readonly userId: string;
  readonly avatarUrl: string | null;
  /** As last loaded or saved: what differs from it was edited here. */
  readonly stored: Halves;
}

export interface ProfileFormState {
  readonly profile: LoadedProfile | null;
  readonly loading: boolean;
  readonly saving: boolean;
  readonly avatarBusy: boolean;
  readonly saved: boolean;
  readonly error: string | null;
}

type ProfileServices = Pick<SettingsServices, 'usersApi' | 'updateUser' | 'showError'>;

/** If an older request arrived after a newer one, it would open again what was just closed. */
let lastSave: Promise<unknown> = Promise.resolve();

/** Profile and privacy settings: edited on two pages, saved together. Each opening of the settings has its own. */
export class ProfileForm {
  readonly state = createStore<ProfileFormState>(() => ({
    profile: null,
    loading: true,
    saving: false,
    avatarBusy: false,
    saved: false,
    error: null,
  }));
  private readonly loads = new LatestRunner();
  private isShown = false;

  constructor(private readonly services: ProfileServices) {}

  /** Returns a function for when the user has left the form. */
  readonly show = (): (() => void) => {
    this.isShown = true;
    return () => {
      this.isShown = false;
    };
  };

  readonly load = (): void => {
    const { usersApi } = this.services;
    this.state.setState({ loading: true, error: null, saved: false });
    void this.loads.run(
      () => Promise.all([usersApi.getProfile(), this.readPrivacy()]),
      ([user, privacy]) => {
        const stored = { fields: fieldsOf(user), privacy };
        const profile = { userId: user.id, avatarUrl: user.avatarUrl, ...stored, stored };
        this.state.setState({ loading: false, profile });
      },
      (error) => this.state.setState({ loading: false, error: userErrorMessage(error) }),
    );
  };

  edit(change: Partial<ProfileFields>): void {
    const fields = { ...this.profile.fields, ...change };
    this.change({ fields });
    this.state.setState({ saved: false });
  }

  editPrivacy(change: Partial<PrivacySettings>): void {
    this.change({ privacy: { ...this.profile.privacy, ...change } });
    this.state.setState({ saved: false });
  }

  async save(): Promise<void> {
    if (this.state.getState().saving) return;
    if (!isUsernameAllowed(this.profile.fields.username)) {
      this.state.setState({ error: `Имя пользователя: ${usernameError.toLowerCase()}`, saved: false });
      return;
    }
    this.state.setState({ saving: true, error: null, saved: false });
    const earlier = within(EARLIER_SAVE_MS, lastSave).catch(() => {});
    const save = earlier.then(async () => {
      await this.saveFields();
      await this.savePrivacy();
    });
    lastSave = save.catch(() => {});
    try {
      await save;
      // The avatar may have failed meanwhile.
      const { error } = this.state.getState();
      const { fields, privacy, stored } = this.profile;
      const saved = !error && isSame(fields, stored.fields) && isSame(privacy, stored.privacy);
      this.state.setState({ saving: false, saved });
    } catch (error) {
      this.state.setState({ saving: false });
      const isTaken = error instanceof ApiError && error.status === 409;
      this.fail(NOT_SAVED, isTaken ? USERNAME_TAKEN : userErrorMessage(error));
    }
  }

  // Each half is sent whole. It is read again before, since another device may have changed it.

  private async saveFields(): Promise<void> {
    const { usersApi, updateUser } = this.services;
    const { fields: sent, stored } = this.profile;
    const newest = await usersApi.getProfile();
    const wanted = merge(sent, stored.fields, fieldsOf(newest));
    const user = isSame(wanted, fieldsOf(newest)) ? newest : await usersApi.updateProfile(wanted);
    updateUser(user);
    const now = this.profile;
    const fields = fieldsOf(user);
    this.change({ fields: merge(now.fields, sent, fields), stored: { ...now.stored, fields } });
  }

  private async savePrivacy(): Promise<void> {
    const { privacy: sent, stored } = this.profile;
    const newest = await this.readPrivacy();
    const chosen = merge(sent, stored.privacy, newest);
    const privacy = { ...chosen, ...closedMeanwhile(chosen, stored.privacy, newest) };
    if (!isSame(privacy, newest)) await this.services.usersApi.updatePrivacySettings(privacy);
    const now = this.profile;
    this.change({ privacy: merge(now.privacy, sent, privacy), stored: { ...now.stored, privacy } });
    if (!isSame(privacy, chosen)) this.fail('', KEPT_CLOSED);
  }

  /** Whoever has left the form reads it in the window, with what it is about. */
  private fail(about: string, error: string): void {
    if (this.isShown) this.state.setState({ error });
    else this.services.showError(`${about} ${error}`.trim());
  }

  readonly dismissError = (): void => this.state.setState({ error: null });

  readonly uploadAvatar = (file: Blob): Promise<void> =>
    this.changeAvatar(() => this.services.usersApi.uploadAvatar(file));

  readonly removeAvatar = (): Promise<void> => this.changeAvatar(() => this.services.usersApi.removeAvatar());

  private async changeAvatar(request: () => Promise<OwnProfile>): Promise<void> {
    this.state.setState({ avatarBusy: true, error: null, saved: false });
    try {
      const user = await request();
      this.change({ avatarUrl: user.avatarUrl });
      this.services.updateUser(user);
    } catch (error) {
      this.fail(AVATAR_NOT_CHANGED, userErrorMessage(error));
    } finally {
      this.state.setState({ avatarBusy: false });
    }
  }

  private async readPrivacy(): Promise<PrivacySettings> {
    return { ...privacyDefaults, ...(await this.services.usersApi.getPrivacySettings()) };
  }

  private get profile(): LoadedProfile {
    const { profile } = this.state.getState();
    if (!profile) throw new Error('The profile is not loaded');
    return profile;
  }

  private change(change: Partial<LoadedProfile>): void {
    this.state.setState({ profile: { ...this.profile, ...change } });
  }
}

const namesOf = <Values extends object>(values: Values) => Object.keys(values) as (keyof Values)[];

const isSame = <Values extends object>(first: Values, second: Values): boolean =>
  [...namesOf(first), ...namesOf(second)].every((name) => first[name] === second[name]);

/** What is stored, but for what was edited here since `before`. */
function merge<Values extends object>(now: Values, before: Values, stored: Values): Values {
  const edited = namesOf(stored).filter((name) => now[name] !== before[name]);
  return { ...stored, ...Object.fromEntries(edited.map((name) => [name, now[name]])) };
}

/** From open to closed. What only a newer version can choose may be anything but open. */
const AUDIENCES: readonly string[] = ['everyone', 'contacts', 'nobody'];
const closedness = (audience: string) => AUDIENCES.indexOf(audience) + 1 || AUDIENCES.length;

/** Choices that another device has changed since `before`, and that would be more open now. */
function closedMeanwhile(
  chosen: PrivacySettings,
  before: PrivacySettings,
  stored: PrivacySettings,
): Partial<PrivacySettings> {
  const closed = namesOf(stored).filter(
    (name) => stored[name] !== before[name] && closedness(stored[name]) > closedness(chosen[name]),
  );
  return Object.fromEntries(closed.map((name) => [name, stored[name]]));
}
