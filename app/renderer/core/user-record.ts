import type { User } from '@nadri/api-client';

/** The signed-in user, as others see them. */
export const nameOfUser = ({ displayName, name, email }: User): string => displayName || name || email;
