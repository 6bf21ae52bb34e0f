/*
 * Tests how ProfileForm loads, edits and saves the two halves of the settings, profile fields and
 * privacy, against stubbed services. A fresh form is opened before each test, and tests that need
 * another service open one again, replacing the shared form variable. Saves are chained through a
 * promise that lives in the module and not in the form, so a save left pending would hold up the
 * forms opened after it. The group about another device keeps the service's privacy in a variable
 * that both sides can change.
 */
import {
  ApiError,
  createUsersClient,
  type PrivacySettings,
  type User,
  type UsersClient,
} from '@nadri/api-client';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { finishBeforeClosing } from '../../core/closing';
import { ProfileForm, privacyDefaults, profileSaved, valuesOf } from './profile-form';

const stored = {
  id: 'anna',
  username: 'anna',
  firstName: 'Анна',
  lastName: null,
  phone: null,
  displayNameMode: 'fullName',
  avatarUrl: null,
} as User;

/**
 * The stored callPermission differs from its default, so a test can tell loaded settings from
 * defaults. updateProfile echoes what it is sent.
 */
const usersApi = {
  baseUrl: '',
  getProfile: vi.fn(async () => stored),
  getPrivacySettings: vi.fn(async () => ({ ...privacyDefaults, callPermission: 'nobody' as const })),
  updateProfile: vi.fn(async (changes: Partial<User>) => ({ ...stored, ...changes })),
  updatePrivacySettings: vi.fn(async () => {}),
  uploadAvatar: vi.fn(async () => ({ ...stored, avatarUrl: '/new' })),
  removeAvatar: vi.fn(),
};
const updateUser = vi.fn();
const showError = vi.fn();
let form: ProfileForm;
const state = () => form.state.getState();
/**
 * Merges both halves with their unsaved edits on top, as the user would see them. Throws if
 * nothing has loaded.
 */
const shown = () => {
  const { fields, privacy } = state().profile!;
  return { ...valuesOf(fields), ...valuesOf(privacy) };
};

/**
 * Returns the function that marks the form as left. The form counts as shown until then, so its
 * failures go to its state and not to showError.
 */
function open(api: Pick<UsersClient, keyof typeof usersApi> = usersApi) {
  form = new ProfileForm({ usersApi: api as UsersClient, updateUser, showError });
  return form.show();
}

beforeEach(() => {
  // Clears recorded calls but keeps the implementations given above.
  vi.clearAllMocks();
  open();
});

async function load() {
  form.load();
  // Becomes false after a failed load as well, so this helper also serves the tests of failure.
  await vi.waitFor(() => expect(state().loading).toBe(false));
}

it('has nothing to save until both halves are loaded', async () => {
  // One failing half is enough: the requests are awaited together, so the profile stays null, and
  // save rejects before it sends anything.
  usersApi.getPrivacySettings.mockRejectedValueOnce(new Error('offline'));
  await load();
  expect(state()).toMatchObject({ profile: null, error: expect.any(String) });
  await expect(form.save()).rejects.toThrow();
  expect(usersApi.updateProfile).not.toHaveBeenCalled();
  await load();
  expect(state().error).toBe(null);
  expect(shown().callPermission).toBe('nobody');
});

it('keeps what is typed while it saves', async () => {
  await load();
  form.edit({ firstName: 'Аня', phone: '+7 999' });
  // Edits in the middle of the request. The first save sent 'Аня', so 'Анюта' differs from what
  // was sent and remains an edit, while the phone matches what was sent and gives way to the
  // service's spelling, '+7999'.
  usersApi.updateProfile.mockImplementationOnce(async () => {
    form.edit({ firstName: 'Анюта' });
    return { ...stored, firstName: 'Аня', phone: '+7999' };
  });
  await form.save();
  expect(shown()).toMatchObject({ firstName: 'Анюта', phone: '+7999' });
  expect(state().saved).toBe(false);
  await form.save();
  expect(usersApi.updateProfile.mock.lastCall?.[0]).toMatchObject({ firstName: 'Анюта' });
  expect(state().saved).toBe(true);
});

it('sends no username that the service would refuse, whichever half is shown', async () => {
  await load();
  // The hyphen is outside the permitted characters, so save stops before its first request. Null
  // passes, since having no username is allowed.
  form.edit({ username: 'a-b' });
  await form.save();
  expect(usersApi.updateProfile).not.toHaveBeenCalled();
  expect(state().error).toContain('Имя пользователя');
  form.edit({ username: null });
  await form.save();
  expect(usersApi.updateProfile).toHaveBeenCalledWith(expect.objectContaining({ username: null }));
});

it('shows a stored name although the privacy settings could not be stored', async () => {
  await load();
  form.edit({ username: 'anna.k' });
  form.editPrivacy({ callPermission: 'contacts' });
  // Fields are saved before privacy, so the username is already stored and passed to updateUser
  // when this request fails.
  usersApi.updatePrivacySettings.mockRejectedValueOnce(new Error('offline'));
  await form.save();
  expect(state()).toMatchObject({ saved: false, error: expect.any(String) });
  expect(updateUser).toHaveBeenCalledWith(expect.objectContaining({ username: 'anna.k' }));
  expect(state().profile?.fields.stored.username).toBe('anna.k');
});

it('says that a username is taken, and never shows a failure beside a success', async () => {
  await load();
  form.edit({ username: 'boris' });
  // Status 409 is what selects the text about a taken name. The edit survives the failure, so the
  // second save sends 'boris' again.
  usersApi.updateProfile.mockRejectedValueOnce(new ApiError('Conflict', 409));
  await form.save();
  expect(state().error).toBe('Это имя пользователя уже занято.');
  await form.save();
  expect(state()).toMatchObject({ saved: true, error: null });
  // An avatar change resets saved as it starts, so the earlier success is gone when this error
  // appears.
  usersApi.removeAvatar.mockRejectedValueOnce(new Error('offline'));
  await form.removeAvatar();
  expect(state()).toMatchObject({ saved: false, error: expect.any(String) });
});

it('changes the avatar at once and leaves the edited fields alone', async () => {
  await load();
  form.edit({ username: 'anna.new' });
  await form.uploadAvatar(new Blob());
  expect(updateUser).toHaveBeenCalledWith(expect.objectContaining({ avatarUrl: '/new' }));
  // The stored username is still 'anna' because an avatar answer updates just avatarUrl; the typed
  // name remains an unsaved edit.
  expect(state().profile).toMatchObject({ avatarUrl: '/new', fields: { stored: { username: 'anna' } } });
  expect(shown().username).toBe('anna.new');
});

it('does not open to everybody what a newer service has closed in a way unknown here', async () => {
  // 'chosen_people' is not among the values this client knows. It has to come back unchanged,
  // since the service takes the privacy settings whole.
  const privacy = { ...privacyDefaults, callPermission: 'chosen_people', lastSeenVisibility: 'nobody' };
  const sent: unknown[] = [];
  const fetch = async (url: string, { method, body }: RequestInit) => {
    if (!url.endsWith('/privacy')) return Response.json(stored);
    if (method === 'PATCH') sent.push(JSON.parse(body as string));
    return Response.json(privacy);
  };
  open(createUsersClient('', {}, { fetch }));
  await load();
  form.editPrivacy({ nameVisibility: 'contacts' });
  await form.save();
  // The whole object is sent, with the single edit laid over what was read.
  expect(sent).toEqual([{ ...privacy, nameVisibility: 'contacts' }]);
});

describe('beside another device', () => {
  /** What the service has stored, and what the other device makes of it. */
  let privacy: PrivacySettings;
  const elsewhere = (change: Partial<PrivacySettings>) => {
    privacy = { ...privacy, ...change };
  };
  // The getter reads the variable at call time, so a change from elsewhere is visible to the next
  // read.
  const service = {
    ...usersApi,
    getPrivacySettings: async () => privacy,
    updatePrivacySettings: vi.fn(async (settings: PrivacySettings) => {
      privacy = settings;
    }),
  };

  beforeEach(async () => {
    // The variable outlives a test, so it is reset before the form loads from it.
    privacy = privacyDefaults;
    open(service);
    await load();
  });

  it('leaves what was changed there since the settings were opened', async () => {
    elsewhere({ messagePermission: 'contacts', nameVisibility: 'nobody' });
    // Queued after the load, so the read at the start of the save receives it.
    usersApi.getProfile.mockResolvedValueOnce({ ...stored, phone: '+7 999' } as User);
    // Tried here and put back.
    form.editPrivacy({ messagePermission: 'nobody' });
    // Equal to the stored value again, so the edit is dropped and 'contacts' from the other device
    // survives. Had it remained, the save would have sent 'everyone'.
    form.editPrivacy({ messagePermission: 'everyone' });
    form.edit({ firstName: 'Аня' });
    form.editPrivacy({ callPermission: 'nobody' });
    await form.save();
    expect(usersApi.updateProfile).toHaveBeenCalledWith(
      expect.objectContaining({ firstName: 'Аня', phone: '+7 999' }),
    );
    // The first two values come from the fresh read, the third from the edit made here.
    expect(privacy).toMatchObject({
      messagePermission: 'contacts',
      nameVisibility: 'nobody',
      callPermission: 'nobody',
    });
    expect(state().saved).toBe(true);
    expect(shown()).toMatchObject(privacy);
  });

  it('sends no privacy settings when none was changed here', async () => {
    form.edit({ phone: '+7 999' });
    await form.save();
    expect(service.updatePrivacySettings).not.toHaveBeenCalled();
    expect(state().saved).toBe(true);
  });

  it('stores what was chosen last, whatever a save without an answer or the other device has made of it', async () => {
    elsewhere({ callPermission: 'nobody' });
    await load();
    form.editPrivacy({ callPermission: 'everyone' });
    // Stores the settings and then fails, as when an answer gets lost. The form cannot tell this
    // from a request that never arrived.
    service.updatePrivacySettings.mockImplementationOnce(async (settings) => {
      privacy = settings;
      throw new Error('The answer was lost');
    });
    await form.save();
    expect(state()).toMatchObject({ saved: false, error: expect.any(String) });
    expect(privacy.callPermission).toBe('everyone');
    // The form still holds 'nobody' as stored, so this looks like no change. It is sent all the
    // same because the failed save left the half uncertain; otherwise the service would keep
    // 'everyone'.
    form.editPrivacy({ callPermission: 'nobody' });
    await form.save();
    expect(privacy.callPermission).toBe('nobody');
    expect(state()).toMatchObject({ saved: true, error: null });

    // After the successful save the uncertainty is over, and the rule is the usual one: the edit
    // made here wins, and other settings come from the fresh read.
    elsewhere({ callPermission: 'everyone', nameVisibility: 'nobody' });
    form.editPrivacy({ callPermission: 'contacts' });
    await form.save();
    expect(privacy).toMatchObject({ callPermission: 'contacts', nameVisibility: 'nobody' });
  });

  describe('when the settings are opened again during a save', () => {
    let arrive: () => void;
    let first: Promise<void>;

    beforeEach(async () => {
      // Holds the first save open until arrive is called, and writes its settings only then.
      service.updatePrivacySettings.mockImplementationOnce(async (settings) => {
        await new Promise<void>((resolve) => (arrive = resolve));
        privacy = settings;
      });
      form.editPrivacy({ nameVisibility: 'contacts' });
      first = form.save();
      // Waits for the request itself, since arrive is assigned when the stub runs.
      await vi.waitFor(() => expect(service.updatePrivacySettings).toHaveBeenCalledOnce());
      // Switched on before the second form loads, so that its wait for the earlier save runs on
      // the fake clock.
      vi.useFakeTimers();
      open(service);
      form.load();
    });
    afterEach(() => vi.useRealTimers());

    it('shows what it has stored', async () => {
      // Well within the limit of 20 seconds, so the load is still waiting and reads after the
      // first save has been stored.
      await vi.advanceTimersByTimeAsync(1000);
      arrive();
      await vi.advanceTimersByTimeAsync(0);
      expect(shown().nameVisibility).toBe('contacts');
    });

    it('sends nothing newer before that has arrived, although it shows what there is after a while', async () => {
      // Reaches the limit: the load stops waiting and shows what is there, which makes editing
      // possible while the first save is still open.
      await vi.advanceTimersByTimeAsync(20_000);
      form.editPrivacy({ callPermission: 'nobody' });
      // Waits for the first save anew. Sent at once, it would be overwritten by the older request,
      // which carries callPermission 'everyone'.
      const second = form.save();
      await vi.advanceTimersByTimeAsync(1000);
      arrive();
      await Promise.all([first, second]);
      expect(privacy).toMatchObject({ nameVisibility: 'contacts', callPermission: 'nobody' });
    });
  });
});

it('tells a failure to somebody who has closed the settings meanwhile', async () => {
  const leave = open();
  await load();
  form.editPrivacy({ messagePermission: 'contacts' });
  usersApi.updatePrivacySettings.mockRejectedValueOnce(new Error('offline'));
  const saved = form.save();
  // Leaving does not cancel the save; it only redirects the failure to showError.
  leave();
  await saved;
  expect(showError).toHaveBeenCalledWith(expect.stringContaining('не сохранены'));
});

it.each([
  ['the application closes', finishBeforeClosing],
  ['its user signs out', profileSaved],
])('saves everything before %s', async (_, leave) => {
  await load();
  form.editPrivacy({ callPermission: 'contacts' });
  let answer = () => {};
  // Replaces the privacy read made by the save, as load has already used the normal answer.
  usersApi.getPrivacySettings.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = () => resolve({ ...privacyDefaults, callPermission: 'nobody' });
    }),
  );
  void form.save();
  // Called without waiting for the save, which has registered itself by the time save returns its
  // promise.
  const left = leave();
  // The load made the first call, so the second shows that the save has reached its privacy half
  // and is held there.
  await vi.waitFor(() => expect(usersApi.getPrivacySettings).toHaveBeenCalledTimes(2));
  answer();
  await left;
  // Checked right after leaving has finished: the update must have gone out by then, with the edit
  // in place of the 'nobody' just read.
  expect(usersApi.updatePrivacySettings).toHaveBeenCalledWith(
    expect.objectContaining({ callPermission: 'contacts' }),
  );
});
