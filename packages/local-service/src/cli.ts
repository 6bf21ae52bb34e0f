import { parseArgs } from 'node:util';
import { SECOND } from './core/time';
import { seatConversation } from './demonstration/communities';
import { DEMONSTRATION_EMAILS, fillWithDemonstration } from './demonstration/demonstration';
import { DEMONSTRATION_PASSWORD } from './demonstration/players';
import { startLocalService } from './index';

const USAGE = `Локальный сервис Nadri

  --data ПАПКА           где хранить данные (по умолчанию .run/service)
  --port ПОРТ            порт на этой машине (по умолчанию 3000)
  --seed                 заполнить пустую папку данными для показа
  --video-preparation СЕКУНДЫ  сколько готовить новое видео к просмотру (по умолчанию 0)
  --retire-plain-chats   навсегда удалить обычную переписку и перевести все чаты на защищённые`;

const { values: options } = parseArgs({
  options: {
    data: { type: 'string', default: '.run/service' },
    port: { type: 'string', default: '3000' },
    seed: { type: 'boolean', default: false },
    'retire-plain-chats': { type: 'boolean', default: false },
    faults: { type: 'boolean', default: false },
    'video-preparation': { type: 'string', default: '0' },
    help: { type: 'boolean', default: false },
  },
});
if (options.help) {
  console.log(USAGE);
  process.exit(0);
}

if (options.seed) await fillWithDemonstration(options.data);
const service = await startLocalService({
  dataFolder: options.data,
  port: Number(options.port),
  faults: options.faults,
  videoPreparationMs: Number(options['video-preparation']) * SECOND,
});
if (options.seed) seatConversation(service);
if (options['retire-plain-chats']) service.service.retirement.retirePlainChats(Date.now());

console.log(`Сервис Nadri отвечает на ${service.origin}`);
if (options.seed) {
  console.log('Первый вход в аккаунт покажет его набор восстановления: подтвердите, что он сохранён.');
  console.log(`Войти можно так (пароль у всех «${DEMONSTRATION_PASSWORD}»):`);
  for (const email of DEMONSTRATION_EMAILS) console.log(`  ${email}`);
}

let isClosing = false;
async function close(): Promise<void> {
  if (isClosing) return;
  isClosing = true;
  await service.close();
  process.exit(0);
}
process.on('SIGINT', close);
process.on('SIGTERM', close);
// Whoever started the service is gone, even if it had no time to say so.
process.on('disconnect', close);
