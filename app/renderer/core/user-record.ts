import type { User } from '@nadri/api-client';

export function isUserRecord(value: unknown): value is User {
  const user = value as Partial<User> | null | undefined;
  return typeof user === 'object' && typeof user?.id === 'string' && typeof user.email === 'string';
}

/** The signed-in user, as others see them. */
export const nameOfUser = ({ displayName, name, email }: User): string => displayName || name || email;
