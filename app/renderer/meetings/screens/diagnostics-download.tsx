/*
 * Offers the technical data about the video connection for download. It listens to the diagnostics
 * store itself, so the button comes and goes with the journal on whichever screen it is placed,
 * while the room carries out the download.
 */
import { Download } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { Button } from '../../ui/button';
import { hasMeetingDiagnostics, subscribeMeetingDiagnostics } from '../diagnostics/meeting-diagnostics-store';
import styles from './details-dialog.module.css';
import { useMeetingRoom } from './room-context';

/** Nothing while there is no journal of a meeting. */
export function DiagnosticsDownload() {
  const room = useMeetingRoom();
  const isAvailable = useSyncExternalStore(subscribeMeetingDiagnostics, hasMeetingDiagnostics);
  // Stays below both hooks, since React needs them to run in the same order on each render.
  if (!isAvailable) return null;
  return (
    <div>
      <Button small onClick={() => room.downloadDiagnostics()}>
        <Download aria-hidden="true" />
        Скачать диагностику видео
      </Button>
      <p className={styles.hint}>Технические данные соединения без записи звука, видео и переписки.</p>
    </div>
  );
}
