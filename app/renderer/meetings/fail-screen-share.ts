/*
 * Wraps any screen share failure in one UserError, keeping its cause.
 */
import { UserError } from '../core/user-error';

export function failScreenShare(cause: unknown): never {
  throw new UserError('Не удалось показать экран. Проверьте разрешение на запись экрана и повторите выбор.', {
    cause,
  });
}
