/*
 * Renders the privacy section over a fake API and checks the text its drop-downs show for saved
 * values, offered or not.
 */
import type { UsersClient } from '@nadri/api-client';
import { cleanup, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { renderSection } from '../testing';
import { ProfileForm, privacyDefaults } from './profile-form';
import { ProfileSettings } from './profile-settings';

afterEach(cleanup);

it('names choices that it does not offer', async () => {
  // 'chosen_people' is in no option list, so it falls back to 'Другое'. 'nobody' is not offered
  // for messages but still reads 'Никто', because labels are looked up in the full list.
  const privacy = { ...privacyDefaults, callPermission: 'chosen_people', messagePermission: 'nobody' };
  const usersApi = { getProfile: async () => ({}), getPrivacySettings: async () => privacy };
  const form = new ProfileForm({
    usersApi: usersApi as unknown as UsersClient,
    updateUser: () => {},
    showError: () => {},
  });
  renderSection(<ProfileSettings form={form} section="privacy" title="Приватность" />, {});
  const shown = async (name: string) => (await screen.findByRole('combobox', { name })).textContent;
  expect(await shown('Кто может звонить')).toBe('Другое');
  expect(await shown('Кто может писать')).toBe('Никто');
  expect(await shown('Кто видит контакты')).toBe('Только контакты');
});
