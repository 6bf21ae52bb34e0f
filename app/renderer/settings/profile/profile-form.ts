import { ApiError, type OwnProfile, type PrivacySettings, type ProfileChanges } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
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

export const isUsernameAllowed = (username: string | null): boolean => !username || USERNAME.test(username);

/** What the service has stored. Nothing can be edited before it has loaded. */
export interface LoadedProfile {
  readonly userId: string;
  readonly avatarUrl: string | null;
  /** As last loaded or saved, for the public link. */
  readonly savedUsername: string | null;
  readonly fields: ProfileFields;
  readonly privacy: PrivacySettings;
}

export interface ProfileFormState {
  readonly profile: LoadedProfile | null;
  readonly loading: boolean;
  readonly saving: boolean;
  readonly avatarBusy: boolean;
  readonly saved: boolean;
  readonly error: string | null;
}

type ProfileServices = Pick<SettingsServices, 'usersApi' | 'updateUser'>;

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

  constructor(private readonly services: ProfileServices) {}

  readonly load = (): void => {
    const { usersApi } = this.services;
    this.state.setState({ loading: true, error: null, saved: false });
    void this.loads.run(
      () => Promise.all([usersApi.getProfile(), usersApi.getPrivacySettings()]),
      ([user, privacy]) =>
        this.state.setState({
          loading: false,
          profile: {
            userId: user.id,
            avatarUrl: user.avatarUrl,
            savedUsername: user.username,
            fields: fieldsOf(user),
            privacy: { ...privacyDefaults, ...privacy },
          },
        }),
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
    const { usersApi, updateUser } = this.services;
    const { fields: sent, privacy } = this.profile;
    if (!isUsernameAllowed(sent.username)) {
      this.state.setState({ error: `Имя пользователя: ${usernameError.toLowerCase()}`, saved: false });
      return;
    }
    this.state.setState({ saving: true, error: null, saved: false });
    try {
      const user = await usersApi.updateProfile(sent);
      // Stored, whatever becomes of the other half.
      updateUser(user);
      this.change({ savedUsername: user.username });
      await usersApi.updatePrivacySettings(privacy);
      const now = this.profile;
      this.change({ fields: merge(now.fields, sent, fieldsOf(user)) });
      // The avatar may have failed meanwhile.
      const { error } = this.state.getState();
      const saved = !error && now.fields === sent && now.privacy === privacy;
      this.state.setState({ saving: false, saved });
    } catch (error) {
      const isTaken = error instanceof ApiError && error.status === 409;
      this.state.setState({ saving: false, error: isTaken ? USERNAME_TAKEN : userErrorMessage(error) });
    }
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
      this.state.setState({ error: userErrorMessage(error) });
    } finally {
      this.state.setState({ avatarBusy: false });
    }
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

/** The stored fields, but for those that were edited while they were being saved. */
function merge(now: ProfileFields, sent: ProfileFields, stored: ProfileFields): ProfileFields {
  const names = Object.keys(stored) as (keyof ProfileFields)[];
  const edited = names.filter((name) => now[name] !== sent[name]).map((name) => [name, now[name]]);
  return { ...stored, ...Object.fromEntries(edited) };
}
