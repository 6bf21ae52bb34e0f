/*
 * Shows how much the offline chat list takes up on this device and lets the user change its
 * retention or clear it. Reading, changing and clearing go through one callback, whose answer
 * refreshes the statistics, so the figures come from the cache and not from a guess made here. The
 * operations are bound to the signed-in user's id.
 */
import { useCallback, useEffect, useState } from 'react';
import { useSignedIn } from '../core/account-context';
import {
  MAX_OFFLINE_CACHE_BYTES,
  MAX_SAVED_CHATS,
  type RetentionDays,
} from '../platform/browser/offline/offline-cache-codec';
import type { OfflineChats } from '../platform/browser/offline/offline-chats';
import { Button } from '../ui/button';
import { Select } from '../ui/select';
import styles from './memory-settings.module.css';
import { SettingsCard } from './section-parts';
import { useSettingsServices } from './settings-services';

/**
 * The numeric keys come out of Object.entries as strings in ascending order: '1', '7', '30'. The
 * select works with these strings, and its change handler turns the choice back into a number.
 */
const RETENTION_LABELS: Record<RetentionDays, string> = { 1: '1 день', 7: '7 дней', 30: '30 дней' };
const RETENTIONS = Object.entries(RETENTION_LABELS).map(([value, label]) => ({ value, label }));

/**
 * 1536 bytes give 1.5.
 */
const inKib = (bytes: number) => bytes / 1024;

/** What a browser keeps for reading chats without a connection. */
export function MemorySettings() {
  // A platform without offline storage renders nothing. The check sits outside SavedChatList so
  // that its hooks and first read run only when there is a store.
  const { offline } = useSettingsServices().platform;
  return offline && <SavedChatList offline={offline} />;
}

interface Statistics {
  readonly bytes: number;
  readonly days: RetentionDays;
  readonly chats: number;
}

function SavedChatList({ offline }: { offline: OfflineChats }) {
  const { id: userId } = useSignedIn().user;
  const [statistics, setStatistics] = useState<Statistics | null>(null);
  const [busy, setBusy] = useState(false);
  const [message, setMessage] = useState('');

  // Changes with the store or the user, which makes the effect below read again for the new
  // account.
  const run = useCallback(
    async (op: 'read' | 'policy' | 'clear', input = {}) => {
      const { cache, bytes } = await offline.offlineCacheOperation(userId, op, input);
      // Reached only after the operation has succeeded, so a failed one leaves the previous
      // figures on display.
      setStatistics({ bytes, days: cache.days, chats: Object.keys(cache.entries).length });
    },
    [offline, userId],
  );
  useEffect(() => {
    // Statistics stay null if the first read fails; the message then appears beside 'Подсчёт…'.
    run('read').catch(() => setMessage('Не удалось прочитать кэш. Остальные данные сохранены.'));
  }, [run]);

  // Never rejects because of a failed operation: both outcomes end in a message, so the button and
  // the select are released afterwards.
  const change = async (op: 'policy' | 'clear', done: string, input = {}) => {
    // Drops a second request made while one is running, for example a retention change during a
    // clear.
    if (busy) return;
    setBusy(true);
    setMessage('');
    await run(op, input).then(
      () => setMessage(done),
      () => setMessage('Не удалось изменить кэш. Остальные данные сохранены.'),
    );
    setBusy(false);
  };

  // With 1536 bytes the text starts with '1.5 КиБ'. The limit is printed without rounding.
  const size = statistics
    ? `${inKib(statistics.bytes).toFixed(1)} КиБ из ${inKib(MAX_OFFLINE_CACHE_BYTES)} КиБ; чатов: ${statistics.chats} из ${MAX_SAVED_CHATS}.`
    : 'Подсчёт…';
  // Until statistics arrive the select shows 7 days, which is a display fallback and is not
  // written to the cache.
  return (
    <SettingsCard title="Управление памятью" description="На этом устройстве и только для текущего аккаунта.">
      <p>Объём записей списка ранее открытых защищённых чатов и положения чтения: {size}</p>
      <Select
        label="Хранить список и положение чтения"
        value={String(statistics?.days ?? 7)}
        options={RETENTIONS}
        disabled={busy}
        onChange={(days) => void change('policy', 'Срок хранения изменён.', { days: Number(days) })}
      />
      <p className={styles.note}>
        Срок считается с последнего открытия чата. Для офлайн-запуска вход и доверие устройству должны быть
        проверены с сетью не более выбранного срока назад. Просроченные записи удаляются при следующем
        успешном обращении к кэшу. Пока приложение закрыто или запись недоступна, физическое удаление
        откладывается; офлайн-доступ к просроченным записям закрыт. При заполнении удаляются самые давно
        открытые записи списка. Браузер также может освободить место самостоятельно. Служебные расходы
        шифрования и браузера в объём записей не входят.
      </p>
      <p className={styles.note}>
        Офлайн доступны уже полученные защищённые сообщения. Неполученная история и файлы требуют сети.
        История хранится отдельно в защищённом хранилище; её размер этим лимитом не ограничен. Единственные
        локальные экземпляры сообщений автоматически не удаляются.
      </p>
      <Button
        className={styles.clear}
        busy={busy}
        onClick={() =>
          void change(
            'clear',
            'Кэш списка чатов и положения чтения очищен. История, черновики и очередь сохранены.',
          )
        }
      >
        Очистить кэш списка чатов
      </Button>
      <p className={styles.note}>
        Очистка убирает офлайн-список и положение чтения. Ключи, доверие к устройствам, сообщения, черновики и
        неподтверждённые исходящие сохраняются. Список появится снова после открытия чатов с сетью.
      </p>
      <output className={styles.message}>{message}</output>
    </SettingsCard>
  );
}
