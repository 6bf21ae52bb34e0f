import type { User } from '@nadri/api-client';
import { createContext, useContext } from 'react';
import type { PlatformAdapter } from '../platform/platform';
import type { AccountServices } from './account-services';

/** Who is signed in, and what acts for them at the service and on this machine. */
export interface SignedIn {
  readonly user: User;
  readonly services: AccountServices;
  readonly platform: Pick<
    PlatformAdapter,
    'capabilities' | 'copyText' | 'editText' | 'openExternal' | 'webApp'
  >;
}

export const SignedInContext = createContext<SignedIn | null>(null);

export function useSignedIn(): SignedIn {
  const signedIn = useContext(SignedInContext);
  if (!signedIn) throw new Error('This element belongs inside the workspace');
  return signedIn;
}
