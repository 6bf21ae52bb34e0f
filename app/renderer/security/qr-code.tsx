import { encodeQR } from 'qr';
import { type ReactNode, useMemo } from 'react';
import styles from './qr-code.module.css';

function draw(text: string): { size: number; path: string } | null {
  try {
    const rows = encodeQR(text, 'raw', { ecc: 'medium', border: 4 });
    const cells = rows.flatMap((row, y) => row.map((dark, x) => (dark ? `M${x} ${y}h1v1h-1z` : '')));
    return { size: rows.length, path: cells.join('') };
  } catch {
    return null;
  }
}

interface QrCodeProps {
  text: string;
  label: string;
  /** In place of a text that is too long. */
  fallback?: ReactNode;
}

/** Drawn by the page itself, so that no copy of a secret code lies anywhere else. */
export function QrCode({ text, label, fallback }: QrCodeProps) {
  const drawn = useMemo(() => draw(text), [text]);
  if (!drawn) return fallback;
  const { size, path } = drawn;
  return (
    <svg
      role="img"
      aria-label={label}
      className={styles.code}
      viewBox={`0 0 ${size} ${size}`}
      shapeRendering="crispEdges"
    >
      <path d={path} />
    </svg>
  );
}
