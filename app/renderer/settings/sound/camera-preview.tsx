/*
 * Shows the user's camera in a local video element. Here wanted is what the user asked for and
 * shown is whether the picture is playing; the button is busy while only the first is true. One
 * effect opens the stream, and its cleanup releases it, so the button, a hidden window, a failure
 * and unmounting all stop the camera the same way.
 */
import { Camera } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { openCameraStream } from '../../audio/camera';
import { DeviceErrorAlert } from '../../audio/device-error-alert';
import { cameraError } from '../../audio/media-errors';
import { stopTracks } from '../../core/stop-tracks';
import { Button } from '../../ui/button';
import { Shown } from '../section-parts';
import styles from './sound-settings.module.css';

interface CameraPreviewProps {
  cameraDeviceId: string;
  onCheckDevices: () => void;
}

/** The user's own picture, as in a mirror. Nobody else sees it. */
export function CameraPreview({ cameraDeviceId, onCheckDevices }: CameraPreviewProps) {
  const [wanted, setWanted] = useState(false);
  const [shown, setShown] = useState(false);
  const [error, setError] = useState<{ message: string } | null>(null);
  const video = useRef<HTMLVideoElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another camera is opened again
  useEffect(() => {
    const element = video.current;
    if (!wanted || !element) return;
    // Turns false in the cleanup, which can run while open is still waiting for the camera or for
    // playback.
    let isCurrent = true;
    let stream: MediaStream | undefined;
    const close = () => stopTracks(stream);
    const open = async () => {
      try {
        stream = await openCameraStream();
        // The stream arrived after the cleanup, which had nothing to stop yet. Without this line
        // the camera would stay on with no one left to release it.
        if (!isCurrent) return close();
        element.srcObject = stream;
        await element.play();
        if (isCurrent) setShown(true);
      } catch (failure) {
        // Taking the stream away can make a pending play reject. That is the result of stopping
        // and not an error to show.
        if (!isCurrent) return;
        setError(cameraError(failure));
        // Also triggers the cleanup, which releases a stream that was opened but could not be
        // played.
        setWanted(false);
      }
    };
    void open();
    return () => {
      isCurrent = false;
      close();
      element.srcObject = null;
      setShown(false);
    };
  }, [wanted, cameraDeviceId]);

  // The window may be closed to the tray for days.
  useEffect(() => {
    // Becoming visible again doesn't restart the preview; the user has to ask for it.
    const stopUnseen = () => document.hidden && setWanted(false);
    document.addEventListener('visibilitychange', stopUnseen);
    return () => document.removeEventListener('visibilitychange', stopUnseen);
  }, []);

  return (
    <div className={styles.camera}>
      <div className={styles.picture}>
        <Camera size={32} aria-hidden="true" />
        <video ref={video} muted playsInline hidden={!shown} aria-label="Локальный предпросмотр камеры" />
      </div>
      <div className={styles.test}>
        <Button
          small
          busy={wanted && !shown}
          onClick={() => {
            setError(null);
            setWanted(!wanted);
          }}
        >
          {wanted ? 'Остановить предпросмотр' : 'Проверить камеру'}
        </Button>
        <p>Предпросмотр остаётся только на этом устройстве и не публикуется в канал.</p>
      </div>
      {error && (
        <Shown at="nearest">
          <DeviceErrorAlert error={error} onCheckDevices={onCheckDevices} />
        </Shown>
      )}
    </div>
  );
}
