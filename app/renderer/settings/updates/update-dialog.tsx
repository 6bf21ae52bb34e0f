/*
 * Draws the state held by an UpdateNotice as a dialog. The notice follows the updater and decides
 * when to open, while the components here turn the shown state into text, progress and buttons,
 * and send clicks back to its close and download. A summary of the update just installed takes
 * precedence over the stage; without one, UpdateContent picks its parts by stage.
 */
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { DesktopUpdateState, PostUpdateSummary } from '../../../src/bridge/types';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import { ProgressBar } from '../../ui/progress-bar';
import { LoadingText } from '../../ui/skeleton';
import styles from './update-dialog.module.css';
import { UpdateNotice, type UpdatePlatform } from './update-notice';

/** Shows an update that is available, downloading, failed or just installed. */
export function UpdateDialog({ platform }: { platform: UpdatePlatform }) {
  // The initializer runs on mount, so one notice lives as long as the dialog, and a different
  // platform prop later on would not replace it.
  const [notice] = useState(() => new UpdateNotice(platform));
  const { open, shown } = useStore(notice.state);
  // start returns its own unsubscribe function, which the effect passes on as cleanup.
  useEffect(() => notice.start(), [notice]);
  // While the update is downloading or about to be installed, the close button is hidden, and
  // notice.close ignores Escape or a click outside as well. A summary can be closed at any stage.
  const isBusy = shown.stage === 'downloading' || shown.stage === 'downloaded';
  const summary = shown.postUpdateSummary;
  return (
    <Dialog open={open} onOpenChange={(isOpen) => !isOpen && notice.close()}>
      <DialogContent forceOverlay showCloseButton={!!summary || !isBusy}>
        {summary ? (
          <PostUpdateSummaryContent summary={summary} onDismiss={notice.close} />
        ) : (
          <UpdateContent state={shown} notice={notice} />
        )}
      </DialogContent>
    </Dialog>
  );
}

/**
 * Returns title and description. The default case words the offer and falls back to the current
 * version if no available one is given, or if it is empty.
 */
function headOf({ stage, currentVersion, availableVersion, message }: DesktopUpdateState): [string, string] {
  switch (stage) {
    case 'downloading':
      return [
        'Загрузка обновления',
        'Не закрывайте приложение. После загрузки Nadri установит обновление и перезапустится.',
      ];
    case 'downloaded':
      return ['Обновление загружено', 'Установка начинается. Nadri автоматически откроется снова.'];
    case 'error':
      return ['Не удалось обновить Nadri', message || 'Повторите попытку или обновите приложение позже.'];
    default:
      return [
        `Доступна новая версия Nadri ${availableVersion || currentVersion}`,
        `Текущая версия: ${currentVersion}. Обновление будет загружено в фоне.`,
      ];
  }
}

function UpdateContent({ state, notice }: { state: DesktopUpdateState; notice: UpdateNotice }) {
  // percent, transferred and total may be absent before the first progress report; the text then
  // reads 0% and "0 МБ из 0 МБ".
  const { stage, releaseNotes, percent = 0, transferred, total } = state;
  const [title, description] = headOf(state);
  const isDownloaded = stage === 'downloaded';
  return (
    <>
      <DialogHeader title={title}>{description}</DialogHeader>
      {stage === 'available' && releaseNotes && <pre className={styles.notes}>{releaseNotes}</pre>}
      {(stage === 'downloading' || isDownloaded) && (
        <div className={styles.progress}>
          <p>
            <span>
              {isDownloaded
                ? 'Подготовка к установке'
                : `${formatMegabytes(transferred)} из ${formatMegabytes(total)}`}
            </span>
            <span>{Math.round(clampPercent(percent))}%</span>
          </p>
          <ProgressBar label={title} value={clampPercent(percent)} />
          <LoadingText>{isDownloaded ? 'Перезапуск приложения' : 'Загрузка и проверка файла'}</LoadingText>
        </div>
      )}
      {(stage === 'available' || stage === 'error') && (
        <DialogFooter>
          <Button look="quiet" onClick={notice.close}>
            {stage === 'error' ? 'Закрыть' : 'Позже'}
          </Button>
          <Button look="primary" onClick={notice.download}>
            {stage === 'error' ? 'Повторить' : 'Скачать и установить'}
          </Button>
        </DialogFooter>
      )}
    </>
  );
}

/**
 * Keeps the bar and its text within 0 to 100: 104 becomes 100 and -3 becomes 0.
 */
const clampPercent = (percent: number): number => Math.min(100, Math.max(0, percent));

/**
 * Counts 1024 × 1024 bytes as a megabyte, so 5242880 gives "5.0 МБ". Absent, zero and negative
 * sizes give "0 МБ".
 */
const formatMegabytes = (bytes = 0): string =>
  bytes < 1 ? '0 МБ' : `${(bytes / 1024 / 1024).toFixed(1)} МБ`;

interface SummaryProps {
  summary: PostUpdateSummary;
  onDismiss: () => void;
}

/**
 * Versions, section titles and items serve as React keys, so they have to be unique among their
 * siblings.
 */
function PostUpdateSummaryContent({ summary, onDismiss }: SummaryProps) {
  return (
    <>
      <DialogHeader title="Что нового">
        Nadri обновлён с версии {summary.fromVersion} до {summary.toVersion}.
      </DialogHeader>
      <div className={styles.releases}>
        {summary.releases.map(({ version, title, sections }) => (
          <section key={version}>
            <h3>
              Nadri {version} — {title}
            </h3>
            {sections.map((section) => (
              <div key={section.title}>
                <h4>{section.title}</h4>
                <ul>
                  {section.items.map((item) => (
                    <li key={item}>{item}</li>
                  ))}
                </ul>
              </div>
            ))}
          </section>
        ))}
      </div>
      <DialogFooter>
        <Button look="primary" onClick={onDismiss}>
          Понятно
        </Button>
      </DialogFooter>
    </>
  );
}
