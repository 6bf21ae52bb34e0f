import { useEffect, useState } from 'react';

/** An object URL for a local file while the component is mounted; null at the first rendering. */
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
