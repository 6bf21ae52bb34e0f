/*
 * Drives ProfileForm through a client from createUsersClient with a stub fetch, so values pass
 * through JSON as they would with the service.
 */
import { createUsersClient } from '@nadri/api-client';
import { expect, it, vi } from 'vitest';
import { ProfileForm, privacyDefaults } from './profile-form';

it('does not open to everybody what a newer version of the service has closed in a new way', async () => {
  const user = { id: 'anna', email: 'anna@nadri.example', name: 'Анна' };
  // Both overrides differ from the defaults, which are 'everyone'.
  const privacy = { ...privacyDefaults, callPermission: 'chosen_people', lastSeenVisibility: 'nobody' };
  const sent: Record<string, unknown>[] = [];
  const usersApi = createUsersClient(
    '',
    {},
    {
      fetch: async (url, { method, body }) => {
        // Records the bodies of privacy changes only; profile changes go unrecorded.
        if (method === 'PATCH' && url.endsWith('/privacy')) sent.push(JSON.parse(body as string));
        return Response.json(url.endsWith('/privacy') ? privacy : user);
      },
    },
  );
  const form = new ProfileForm({ usersApi, updateUser: vi.fn() });
  form.load();
  // load returns no promise, and edit throws before the profile is there.
  await vi.waitFor(() => expect(form.state.getState().loading).toBe(false));
  form.edit({ firstName: 'Аня' });
  await form.save();
  expect(sent).toEqual([privacy]);
});
