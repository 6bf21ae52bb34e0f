import type { LegalDocumentStatus, LegalStatus } from '@nadri/api-client';
import { PRIVACY_CONTACT_EMAIL } from '@nadri/shared/configuration';
import { ExternalLink } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { userErrorMessage } from '../core/user-error-message';
import { Button } from '../ui/button';
import { Notice } from '../ui/notice';
import { LoadingText } from '../ui/skeleton';
import { LatestRunner } from './latest-runner';
import { Facts, SettingsCard, SettingsSectionHeader } from './section-parts';
import styles from './section-parts.module.css';
import { useSettingsServices } from './settings-services';

const statusTexts: Partial<Record<string, string>> = {
  accepted: 'Принято',
  reacceptance_required: 'Нужно повторное подтверждение',
};
const acceptanceTime = new Intl.DateTimeFormat('ru-RU', { dateStyle: 'long', timeStyle: 'short' });

export function LegalSettings() {
  const { authApi, platform } = useSettingsServices();
  const [status, setStatus] = useState<LegalStatus | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [loads] = useState(() => new LatestRunner());
  const load = useCallback(() => {
    setError(null);
    void loads.run(
      () => authApi.getLegalStatus(),
      setStatus,
      (failure) => setError(userErrorMessage(failure)),
    );
  }, [authApi, loads]);
  useEffect(() => {
    load();
    return () => loads.cancel();
  }, [load, loads]);

  const openExternal = (url: string) => void platform.openExternal(url).catch(() => {});
  return (
    <>
      <SettingsSectionHeader title="Согласия и правовые документы">
        Принятые и текущие версии документов Nadri. Технические данные подтверждения здесь не отображаются.
      </SettingsSectionHeader>
      {error && (
        <Notice
          tone="error"
          title="Не удалось загрузить статусы"
          action={
            <Button small onClick={load}>
              Повторить
            </Button>
          }
        >
          {error}
        </Notice>
      )}
      {!status && !error && <LoadingText>Загружаем документы…</LoadingText>}
      {status?.documents.map((document) => (
        <DocumentCard
          key={document.code}
          document={document}
          onOpen={() => openExternal(document.versionedUrl)}
        />
      ))}
      <Button
        look="link"
        className={styles.atStart}
        onClick={() => openExternal(`mailto:${PRIVACY_CONTACT_EMAIL}`)}
      >
        Связаться по вопросам персональных данных
      </Button>
    </>
  );
}

function DocumentCard({ document, onOpen }: { document: LegalDocumentStatus; onOpen: () => void }) {
  const { title, acceptedVersion, currentVersion, acceptedAt, requiresReacceptance } = document;
  const statusText = statusTexts[document.status] ?? 'Не принято';
  return (
    <SettingsCard title={title} description={statusText}>
      <Facts
        facts={[
          ['Статус', statusText],
          ['Принятая версия', acceptedVersion || '—'],
          ['Текущая версия', currentVersion],
          ['Дата принятия', acceptedAt ? acceptanceTime.format(new Date(acceptedAt)) : '—'],
          ['Повторное подтверждение', requiresReacceptance ? 'Требуется' : 'Не требуется'],
        ]}
      />
      <Button small className={styles.atStart} aria-label={`Открыть документ «${title}»`} onClick={onOpen}>
        <ExternalLink aria-hidden="true" />
        Открыть документ
      </Button>
    </SettingsCard>
  );
}
