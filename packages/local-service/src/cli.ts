import { once } from 'node:events';
import { createServer } from 'node:http';
import { parseArgs } from 'node:util';
import { SECOND } from './core/time';
import { seatConversation } from './demonstration/communities';
import { DEMONSTRATION_EMAILS, fillWithDemonstration, isNewFolder } from './demonstration/demonstration';
import { DEMONSTRATION_PASSWORD } from './demonstration/players';
import { reopenMeeting } from './demonstration/team';
import { type LocalService, startLocalService } from './index';

const USAGE = `Локальный сервис Nadri

  --data ПАПКА           где хранить данные (по умолчанию .run/service)
  --port ПОРТ            порт на этой машине (по умолчанию 3000)
  --seed                 заполнить пустую папку данными для показа
  --web ПАПКА            отдавать страницы браузерной версии из этой папки
  --video-preparation СЕКУНДЫ  сколько готовить новое видео к просмотру (по умолчанию 0)
  --retire-plain-chats   навсегда удалить обычную переписку и перевести все чаты на защищённые`;

const { values: options } = parseArgs({
  options: {
    data: { type: 'string', default: '.run/service' },
    port: { type: 'string', default: '3000' },
    seed: { type: 'boolean', default: false },
    'retire-plain-chats': { type: 'boolean', default: false },
    web: { type: 'string' },
    faults: { type: 'boolean', default: false },
    'video-preparation': { type: 'string', default: '0' },
    help: { type: 'boolean', default: false },
  },
});
if (options.help) {
  console.log(USAGE);
  process.exit(0);
}

let service: LocalService | null = null;
let isClosing = false;
async function close(): Promise<void> {
  if (isClosing) return;
  isClosing = true;
  await service?.close();
  process.exit(0);
}
process.on('SIGINT', close);
process.on('SIGTERM', close);
// The program that started the service has ended, perhaps without a signal.
process.on('disconnect', close);

if (options.seed && isNewFolder(options.data)) {
  console.log('Готовим данные для показа: людей, переписку и сообщества. Это нужно один раз…');
  // Keeps the port, so that a second start waits for this one instead of filling the same folder.
  const placeholder = createServer((_request, response) => response.writeHead(503).end());
  await once(placeholder.listen(Number(options.port), '127.0.0.1'), 'listening');
  await fillWithDemonstration(options.data, `http://127.0.0.1:${options.port}`);
  placeholder.closeAllConnections();
  placeholder.close();
}
service = await startLocalService({
  dataFolder: options.data,
  port: Number(options.port),
  faults: options.faults,
  recordings: options.seed ? 'sample' : 'off',
  webFolder: options.web,
  videoPreparationMs: Number(options['video-preparation']) * SECOND,
});
if (options.seed) {
  seatConversation(service);
  reopenMeeting(service);
}
if (options['retire-plain-chats']) service.service.retirement.retirePlainChats(Date.now());

console.log(`Сервис Nadri отвечает на ${service.origin}`);
if (options.web) console.log(`Nadri в браузере: ${service.origin}/`);
if (options.seed) {
  console.log('Первый вход в аккаунт покажет его набор восстановления: подтвердите, что он сохранён.');
  console.log(`Войти можно так (пароль у всех «${DEMONSTRATION_PASSWORD}»):`);
  for (const email of DEMONSTRATION_EMAILS) console.log(`  ${email}`);
}
