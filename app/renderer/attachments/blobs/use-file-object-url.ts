import { useEffect, useState } from 'react';

/** An address for a file of this device, as long as the component is there; null at its first drawing. */
export function useFileObjectUrl(file: Blob, enabled = true): string | null {
  const [url, setUrl] = useState<string | null>(null);
  useEffect(() => {
    if (!enabled) return;
    const created = URL.createObjectURL(file);
    setUrl(created);
    return () => {
      URL.revokeObjectURL(created);
      setUrl(null);
    };
  }, [file, enabled]);
  return url;
}
