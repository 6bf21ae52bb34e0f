/*
 * Tests that finishBeforeClosing waits for work that has already begun: a profile form's save
 * after its view was left, and an action of several steps. Each stubbed call takes a moment, so
 * the expectations would fail if closing did not wait.
 */
import type { OwnProfile, PrivacySettings, UsersClient } from '@nadri/api-client';
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { finishBeforeClosing } from '../core/closing';
import { useAction } from '../core/forms/use-action';
import { ProfileForm, privacyDefaults } from './profile/profile-form';

const answer = () => new Promise((resolve) => setTimeout(resolve, 20));

test('who may call is saved before the application closes, though its user has closed the settings', async () => {
  const user = { id: 'anna', username: 'anna', displayNameMode: 'fullName' } as OwnProfile;
  const stored = vi.fn<(settings: PrivacySettings) => void>();
  const usersApi = {
    getProfile: () => answer().then(() => user),
    getPrivacySettings: () => answer().then(() => privacyDefaults),
    updatePrivacySettings: (settings: PrivacySettings) => answer().then(() => stored(settings)),
  };
  const form = new ProfileForm({
    usersApi: usersApi as unknown as UsersClient,
    updateUser: () => {},
    showError: () => {},
  });
  const leave = form.show();
  form.load();
  // The edit has to come after loading, so that it is made on the stored settings.
  await vi.waitFor(() => expect(form.state.getState().loading).toBe(false));
  form.editPrivacy({ callPermission: 'nobody' });
  // Deliberately not awaited: the save is still running when the view is left, and only
  // finishBeforeClosing waits for it.
  void form.save();
  leave();
  await finishBeforeClosing();
  expect(stored).toHaveBeenCalledWith(expect.objectContaining({ callPermission: 'nobody' }));
});

test('what a button does in several steps is not left half done by closing the application', async () => {
  const { result } = renderHook(() => useAction());
  const steps: string[] = [];
  const step = (name: string) => answer().then(() => steps.push(name));
  await act(async () => {
    // The second step starts only once the first has ended, so waiting for the call pending at the
    // moment of closing would not be enough.
    void result.current.run(async () => {
      await step('open to a role');
      await step('closed to everybody');
    });
    await finishBeforeClosing();
  });
  expect(steps).toEqual(['open to a role', 'closed to everybody']);
});
