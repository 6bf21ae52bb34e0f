import type { AuthClient, OwnProfile, UsersClient, WebPushClient } from '@nadri/api-client';
import { createContext, useContext } from 'react';
import type { PlatformAdapter } from '../platform/platform';

/** What the sections read and change. */
export interface SettingsServices {
  readonly usersApi: Pick<
    UsersClient,
    | 'baseUrl'
    | 'getProfile'
    | 'updateProfile'
    | 'getPrivacySettings'
    | 'updatePrivacySettings'
    | 'uploadAvatar'
    | 'removeAvatar'
  >;
  readonly authApi: Pick<AuthClient, 'getLegalStatus'>;
  readonly webPushApi: WebPushClient;
  readonly platform: PlatformAdapter;
  /** The service's newest record of the signed-in user, for the rest of the window. */
  readonly updateUser: (user: OwnProfile) => void;
  readonly logout: () => void;
  /** For what fails after the user has closed the settings. */
  readonly showError: (text: string) => void;
}

export const SettingsServicesContext = createContext<SettingsServices | null>(null);

export function useSettingsServices(): SettingsServices {
  const services = useContext(SettingsServicesContext);
  if (!services) throw new Error('This element belongs inside the settings');
  return services;
}
