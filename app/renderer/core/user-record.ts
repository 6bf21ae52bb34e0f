import type { User } from '@nadri/api-client';
import { id, record, text, textOrNull } from '@nadri/api-client/reading';

/** Undefined when the value names no account. */
export const readUser = record<User>({
  id,
  email: id,
  name: text,
  displayName: text,
  username: textOrNull,
  firstName: textOrNull,
  lastName: textOrNull,
  avatarUrl: textOrNull,
});

/** The signed-in user, as others see them. */
export const nameOfUser = ({ displayName, name, email }: User): string => displayName || name || email;
