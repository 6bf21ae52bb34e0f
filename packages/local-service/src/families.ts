import { accounts } from './accounts/accounts';
import type { Family } from './service';

/** Everything the service offers. A new family is one folder and one line here. */
export const families: readonly Family[] = [accounts];
