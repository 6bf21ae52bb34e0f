/*
 * Shows which versions of the legal documents the account has accepted and lets the user open each
 * one outside the app. The status comes from authApi through useLoaded, and its documents become
 * one card each. A load error puts a notice with a retry button on top, while the loading text
 * needs both status and error to be absent. Document links and the mail link leave through the
 * same helper.
 */
import type { LegalDocumentStatus } from '@nadri/api-client';
import { PRIVACY_CONTACT_EMAIL } from '@nadri/shared/configuration';
import { ExternalLink } from 'lucide-react';
import { useCallback } from 'react';
import { useAction } from '../core/forms/use-action';
import { useLoaded } from '../core/forms/use-loaded';
import { Button } from '../ui/button';
import { Notice } from '../ui/notice';
import { LoadingText } from '../ui/skeleton';
import { Facts, SettingsCard, SettingsSectionHeader } from './section-parts';
import styles from './section-parts.module.css';
import { useSettingsServices } from './settings-services';

/**
 * Partial makes a lookup possibly undefined, so a status without an entry has to be given a text
 * by the caller.
 */
const statusTexts: Partial<Record<string, string>> = {
  accepted: 'Принято',
  reacceptance_required: 'Нужно повторное подтверждение',
};
/**
 * Built once and shared by the cards. No time zone is set, so times appear in the zone of the
 * device.
 */
const acceptanceTime = new Intl.DateTimeFormat('ru-RU', { dateStyle: 'long', timeStyle: 'short' });

export function LegalSettings() {
  const { authApi, platform } = useSettingsServices();
  // Keeps its identity until authApi changes, so a plain rerender does not hand useLoaded a new
  // loader.
  const load = useCallback(() => authApi.getLegalStatus(), [authApi]);
  const { value: status, error, reload } = useLoaded(load);
  const retry = useAction();

  // The rejection is consumed here because the click handlers do not wait for the promise.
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
            <Button small busy={retry.busy} onClick={() => retry.run(reload)}>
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
  // 'accepted' gives 'Принято', whereas a status missing from the table falls back to 'Не
  // принято'. Below, an empty version or date becomes a dash, which also keeps an empty date away
  // from the formatter, where it would throw.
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
