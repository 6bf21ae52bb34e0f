/*
 * Draws the part of the page that looks for a QR code: a camera that can be switched on and off,
 * and a choice of an image file. One `QrScan` does the work and holds the stream and the error
 * shown here. While there is a stream, `CameraPicture` is mounted, binds it to its video element
 * and starts the reading. Leaving the page, unmounting or `disabled` stops the camera.
 */
import { Camera, ImageIcon } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { Button } from '../../ui/button';
import { FileChooser } from '../../ui/file-chooser';
import { ActionError } from '../dialog-parts';
import styles from './login-approval.module.css';
import { QrScan } from './qr-scan';

interface QrScannerProps {
  /** Fails when the text is of no use. */
  onScan: (text: string) => Promise<void>;
  disabled: boolean;
}

export function QrScanner({ onScan, disabled }: QrScannerProps) {
  // Made once, so it keeps the `onScan` of the first render; a later one is not taken over.
  const [scan] = useState(() => new QrScan(onScan));
  const { stream, error } = useStore(scan.state);
  const file = useRef<HTMLInputElement>(null);
  useEffect(() => {
    // A page that is left for another one keeps its camera otherwise.
    window.addEventListener('pagehide', scan.stopCamera);
    // `stopCamera` is a field, the same function each time, which is what lets the listener be
    // removed.
    return () => {
      window.removeEventListener('pagehide', scan.stopCamera);
      scan.stopCamera();
    };
  }, [scan]);
  useEffect(() => {
    if (disabled) scan.stopCamera();
  }, [disabled, scan]);
  return (
    <div className={styles.content}>
      <p className={styles.hint}>
        Откройте Nadri Web или Desktop на своём компьютере и выберите вход или подключение истории по QR.
        Изображение с камеры остаётся на телефоне.
      </p>
      <Button look="primary" wide disabled={disabled || !!stream} onClick={() => void scan.startCamera()}>
        <Camera size={18} aria-hidden="true" />
        Включить камеру
      </Button>
      {stream && (
        <>
          <CameraPicture stream={stream} scan={scan} />
          <Button wide onClick={scan.stopCamera}>
            Остановить камеру
          </Button>
        </>
      )}
      <Button wide disabled={disabled} onClick={() => file.current?.click()}>
        <ImageIcon size={18} aria-hidden="true" />
        Выбрать изображение QR
      </Button>
      <FileChooser
        ref={file}
        aria-label="Изображение QR для входа"
        accept="image/png,image/jpeg,image/webp"
        onChoose={([chosen]) => void scan.readFile(chosen)}
      />
      <ActionError>{error}</ActionError>
    </div>
  );
}

function CameraPicture({ stream, scan }: { stream: MediaStream; scan: QrScan }) {
  const video = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    if (!video.current) return;
    video.current.srcObject = stream;
    // Needs no cleanup of its own: the reading ends once `stopCamera` raises the counter that
    // `watch` remembers.
    scan.watch(video.current);
  }, [stream, scan]);
  return (
    <video ref={video} muted playsInline className={styles.camera} aria-label="Камера для входа по QR" />
  );
}
