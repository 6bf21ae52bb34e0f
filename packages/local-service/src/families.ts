import { accounts } from './accounts/accounts';
import { attachments } from './attachments/attachments';
import { calls } from './calls/calls';
import { chats } from './chats/chats';
import { communities } from './communities/communities';
import { crypto } from './crypto/crypto';
import { meetings } from './meetings/meetings';
import { presence } from './presence/presence';
import { publicPages } from './public/public';
import { push } from './push/push';
import { relationships } from './relationships/relationships';
import { reports } from './reports/reports';
import type { Family } from './service';
import { webPages } from './web/web';

/** Everything the service offers. A new family is one folder and one line here. */
export const families: readonly Family[] = [
  accounts,
  relationships,
  chats,
  communities,
  attachments,
  calls,
  meetings,
  presence,
  publicPages,
  push,
  reports,
  crypto,
  webPages,
];
