// Puts messages into an outbox until it is killed, and prints the id of each one that was stored.
import { writeSync } from 'node:fs';
import { DesktopOutboxStore } from '../desktop-outbox-store';
import { TestCipher } from './test-cipher';

const [root = '', userId = ''] = process.argv.slice(2);
const store = new DesktopOutboxStore(root, new TestCipher());

for (;;) {
  const item = {
    id: crypto.randomUUID(),
    clientEventId: crypto.randomUUID(),
    route: `chat:${userId}`,
    text: 'Ж'.repeat(5000),
    sourceText: '',
    contentFormat: 'plain',
    createdAt: new Date().toISOString(),
  };
  await store.invoke(userId, 'outbox_put', { item });
  writeSync(1, `${item.id}\n`);
}
