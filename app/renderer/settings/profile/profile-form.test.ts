import { ApiError, createUsersClient, type User } from '@nadri/api-client';
import { beforeEach, expect, it, vi } from 'vitest';
import { ProfileForm, privacyDefaults } from './profile-form';

const stored = {
  id: 'anna',
  username: 'anna',
  firstName: 'Анна',
  lastName: null,
  phone: null,
  displayNameMode: 'fullName',
  avatarUrl: null,
} as User;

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
let form: ProfileForm;
const state = () => form.state.getState();

beforeEach(async () => {
  vi.clearAllMocks();
  form = new ProfileForm({ usersApi, updateUser });
});

async function load() {
  form.load();
  await vi.waitFor(() => expect(state().loading).toBe(false));
}

it('has nothing to save until both halves are loaded', async () => {
  usersApi.getPrivacySettings.mockRejectedValueOnce(new Error('offline'));
  await load();
  expect(state()).toMatchObject({ profile: null, error: expect.any(String) });
  await expect(form.save()).rejects.toThrow();
  expect(usersApi.updateProfile).not.toHaveBeenCalled();
  await load();
  expect(state()).toMatchObject({ error: null, profile: { privacy: { callPermission: 'nobody' } } });
});

it('keeps what is typed while it saves', async () => {
  await load();
  form.edit({ firstName: 'Аня', phone: '+7 999' });
  usersApi.updateProfile.mockImplementationOnce(async () => {
    form.edit({ firstName: 'Анюта' });
    return { ...stored, firstName: 'Аня', phone: '+7999' };
  });
  await form.save();
  expect(state().profile?.fields).toMatchObject({ firstName: 'Анюта', phone: '+7999' });
  expect(state().saved).toBe(false);
  await form.save();
  expect(usersApi.updateProfile.mock.lastCall?.[0]).toMatchObject({ firstName: 'Анюта' });
  expect(state().saved).toBe(true);
});

it('sends no username that the service would refuse, whichever half is shown', async () => {
  await load();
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
  usersApi.updatePrivacySettings.mockRejectedValueOnce(new Error('offline'));
  await form.save();
  expect(state()).toMatchObject({ saved: false, error: expect.any(String) });
  expect(updateUser).toHaveBeenCalledWith(expect.objectContaining({ username: 'anna.k' }));
  expect(state().profile?.savedUsername).toBe('anna.k');
});

it('says that a username is taken, and never shows a failure beside a success', async () => {
  await load();
  usersApi.updateProfile.mockRejectedValueOnce(new ApiError('Conflict', 409));
  await form.save();
  expect(state().error).toBe('Это имя пользователя уже занято.');
  await form.save();
  expect(state()).toMatchObject({ saved: true, error: null });
  usersApi.removeAvatar.mockRejectedValueOnce(new Error('offline'));
  await form.removeAvatar();
  expect(state()).toMatchObject({ saved: false, error: expect.any(String) });
});

it('changes the avatar at once and leaves the edited fields alone', async () => {
  await load();
  form.edit({ username: 'anna.new' });
  await form.uploadAvatar(new Blob());
  expect(updateUser).toHaveBeenCalledWith(expect.objectContaining({ avatarUrl: '/new' }));
  expect(state().profile).toMatchObject({
    avatarUrl: '/new',
    savedUsername: 'anna',
    fields: { username: 'anna.new' },
  });
});

it('does not open to everybody what a newer service has closed in a way unknown here', async () => {
  const privacy = { ...privacyDefaults, callPermission: 'chosen_people', lastSeenVisibility: 'nobody' };
  const sent: unknown[] = [];
  const fetch = async (url: string, { method, body }: RequestInit) => {
    if (!url.endsWith('/privacy')) return Response.json(stored);
    if (method === 'PATCH') sent.push(JSON.parse(body as string));
    return Response.json(privacy);
  };
  form = new ProfileForm({ usersApi: createUsersClient('', {}, { fetch }), updateUser });
  await load();
  form.edit({ firstName: 'Аня' });
  await form.save();
  expect(sent).toEqual([privacy]);
});
