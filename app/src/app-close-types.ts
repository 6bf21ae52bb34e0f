/*
 * Passes on the types for closing, and turns an unknown value into a known behaviour, otherwise
 * 'ask'.
 */
import { CLOSE_BEHAVIORS, type CloseBehavior } from './bridge/types';

export {
  CLOSE_BEHAVIORS,
  type CloseActionResponse,
  type CloseBehavior,
  type CloseDialogResult,
} from './bridge/types';

export function normalizeCloseBehavior(value: unknown): CloseBehavior {
  return CLOSE_BEHAVIORS.find((behavior) => behavior === value) ?? 'ask';
}
