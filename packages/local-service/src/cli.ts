/*
 * Starts the local service from the command line and keeps it running until a signal or the end of
 * the parent process closes it. With the seed option a new folder is first filled with
 * demonstration data; the service then starts, the demonstration scenes are set up, plain chats
 * are retired if asked, and the address is printed last.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { resolve } from 'node:path';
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
  --quiet                не печатать адрес и учётные записи
  --retire-plain-chats   навсегда удалить обычную переписку и перевести все чаты на защищённые`;

const { values: options } = parseArgs({
  options: {
    data: { type: 'string', default: '.run/service' },
    port: { type: 'string', default: '3000' },
    seed: { type: 'boolean', default: false },
    'retire-plain-chats': { type: 'boolean', default: false },
    web: { type: 'string' },
    faults: { type: 'boolean', default: false },
    quiet: { type: 'boolean', default: false },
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
  // A signal and the disconnect event can both arrive, so later calls return at once.
  if (isClosing) return;
  isClosing = true;
  // While the start is still pending there is no service yet, and the process simply exits.
  await service?.close();
  process.exit(0);
}
process.on('SIGINT', close);
process.on('SIGTERM', close);
// The program that started the service has ended, perhaps without a signal.
process.on('disconnect', close);

async function start(): Promise<LocalService> {
  if (options.seed && isNewFolder(options.data)) {
    // Keeps the port, so that a second start waits for this one instead of filling the same folder.
    const placeholder = createServer((_request, response) => response.writeHead(503).end());
    // An error event makes this wait reject, so an occupied port ends in the EADDRINUSE message
    // below, before any data is written.
    await once(placeholder.listen(Number(options.port), '127.0.0.1'), 'listening');
    console.log('Готовим данные для показа: людей, переписку и сообщества. Это нужно один раз…');
    await fillWithDemonstration(options.data, `http://127.0.0.1:${options.port}`);
    // The service needs this port next, so connections that were kept alive are dropped before the
    // placeholder stops listening.
    placeholder.closeAllConnections();
    placeholder.close();
  }
  return startLocalService({
    dataFolder: options.data,
    port: Number(options.port),
    faults: options.faults,
    recordings: options.seed ? 'sample' : 'off',
    webFolder: options.web,
    videoPreparationMs: Number(options['video-preparation']) * SECOND,
    // Other starts of the application decide by it whether they may run the service when this one has ended.
    health: { dataFolder: resolve(options.data), startedBy: process.ppid },
  });
}

function announce(origin: string): void {
  console.log(`Сервис Nadri отвечает на ${origin}`);
  if (options.web) console.log(`Nadri в браузере: ${origin}/`);
  if (!options.seed) return;
  console.log('Первый вход в аккаунт покажет его набор восстановления: подтвердите, что он сохранён.');
  console.log(`Войти можно так (пароль у всех «${DEMONSTRATION_PASSWORD}»):`);
  for (const email of DEMONSTRATION_EMAILS) console.log(`  ${email}`);
}

service = await start().catch((error) => {
  // An occupied port or a locked database gets a readable message and exit code 1; other errors
  // are thrown on.
  if (error.code !== 'EADDRINUSE' && error.code !== 'SQLITE_BUSY') throw error;
  console.error(`Порт ${options.port} или папка данных заняты: вероятно, сервис уже работает.`);
  process.exit(1);
});
// Runs at each start with the seed option, also when the folder was filled earlier.
if (options.seed) {
  seatConversation(service);
  reopenMeeting(service);
}
// Retirement does nothing when it already happened, so the option may stay in a start command.
if (options['retire-plain-chats']) service.service.retirement.retirePlainChats(Date.now());
if (!options.quiet) announce(service.origin);
