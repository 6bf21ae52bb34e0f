import { ApiError, type OwnProfile, type PrivacySettings, type ProfileChanges } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import { beforeClosing } from '../../core/closing';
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

/** How long opened settings wait for a save of some that were closed meanwhile. */
const EARLIER_SAVE_MS = 20_000;

export const isUsernameAllowed = (username: string | null): boolean => !username || USERNAME.test(username);

/** The service takes each half of the form whole. */
interface Half<Values> {
  /** As last loaded or saved. */
  readonly stored: Values;
  /** Until it has been saved. */
  readonly edited: Partial<Values>;
  /** A save has begun whose answer is missing: what is edited back to `stored` has to be sent, too. */
  readonly isUncertain?: boolean;
}

export const valuesOf = <Values extends object>({ stored, edited }: Half<Values>): Values => ({
  ...stored,
  ...edited,
});

/** Nothing can be edited before it has loaded. */
export interface LoadedProfile {
  readonly userId: string;
  readonly avatarUrl: string | null;
  readonly fields: Half<ProfileFields>;
  readonly privacy: Half<PrivacySettings>;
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
const earlierSave = () => within(EARLIER_SAVE_MS, lastSave).catch(() => {});

/** Resolves once nothing is being saved, also when that has failed. */
export const profileSaved = (): Promise<unknown> => lastSave;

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
      async () => {
        await earlierSave();
        return Promise.all([usersApi.getProfile(), this.readPrivacy()]);
      },
      ([user, privacy]) => {
        const profile = {
          userId: user.id,
          avatarUrl: user.avatarUrl,
          fields: { stored: fieldsOf(user), edited: {} },
          privacy: { stored: privacy, edited: {} },
        };
        this.state.setState({ loading: false, profile });
      },
      (error) => this.state.setState({ loading: false, error: userErrorMessage(error) }),
    );
  };

  edit(change: Partial<ProfileFields>): void {
    this.change({ fields: withEdits(this.profile.fields, change) });
    this.state.setState({ saved: false });
  }

  editPrivacy(change: Partial<PrivacySettings>): void {
    this.change({ privacy: withEdits(this.profile.privacy, change) });
    this.state.setState({ saved: false });
  }

  async save(): Promise<void> {
    if (this.state.getState().saving) return;
    const { fields, privacy } = this.profile;
    if (!isUsernameAllowed(valuesOf(fields).username)) {
      this.state.setState({ error: `Имя пользователя: ${usernameError.toLowerCase()}`, saved: false });
      return;
    }
    this.change({ fields: { ...fields, isUncertain: true }, privacy: { ...privacy, isUncertain: true } });
    this.state.setState({ saving: true, error: null, saved: false });
    const save = earlierSave().then(async () => {
      await this.saveFields(fields.edited);
      await this.savePrivacy(privacy.edited);
    });
    lastSave = save.catch(() => {});
    try {
      await save.finally(beforeClosing(() => save));
      // The avatar may have failed meanwhile.
      const { error } = this.state.getState();
      const isEdited = hasEdits(this.profile.fields.edited) || hasEdits(this.profile.privacy.edited);
      this.state.setState({ saving: false, saved: !error && !isEdited });
    } catch (error) {
      this.state.setState({ saving: false });
      const isTaken = error instanceof ApiError && error.status === 409;
      this.fail(NOT_SAVED, isTaken ? USERNAME_TAKEN : userErrorMessage(error));
    }
  }

  // What is stored is read again before, since another device may have changed it.

  private async saveFields(edited: Partial<ProfileFields>): Promise<void> {
    const { usersApi, updateUser } = this.services;
    const newest = await usersApi.getProfile();
    const user = hasEdits(edited) ? await usersApi.updateProfile({ ...fieldsOf(newest), ...edited }) : newest;
    updateUser(user);
    this.change({ fields: afterSave(this.profile.fields, edited, fieldsOf(user)) });
  }

  private async savePrivacy(edited: Partial<PrivacySettings>): Promise<void> {
    const stored = { ...(await this.readPrivacy()), ...edited };
    if (hasEdits(edited)) await this.services.usersApi.updatePrivacySettings(stored);
    this.change({ privacy: afterSave(this.profile.privacy, edited, stored) });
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

const hasEdits = (edited: object): boolean => Object.keys(edited).length > 0;

/** What is as it was counts as untouched: another device may have changed it since. */
function withEdits<Values>(half: Half<Values>, change: Partial<Values>): Half<Values> {
  const edits = Object.entries({ ...half.edited, ...change });
  const edited = edits.filter(
    ([name, value]) => half.isUncertain || value !== half.stored[name as keyof Values],
  );
  return { ...half, edited: Object.fromEntries(edited) as Partial<Values> };
}

/** What was edited during the save stays to be saved. */
function afterSave<Values>(half: Half<Values>, sent: Partial<Values>, stored: Values): Half<Values> {
  const later = Object.entries(half.edited).filter(([name, value]) => value !== sent[name as keyof Values]);
  return { stored, edited: Object.fromEntries(later) as Partial<Values> };
}
