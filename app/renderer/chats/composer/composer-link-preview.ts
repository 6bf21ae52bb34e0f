/*
 * Works out the text after code recognition and the first link in it, for the preview card. A
 * change of text, format or setting restarts the timer, and a result is returned only while it
 * matches all three.
 */
import type { ContentFormat } from '@nadri/api-client';
import { useEffect, useState } from 'react';
import { applyCodeRecognition } from '../../content/code-recognition';
import { firstPreviewUrl } from '../../content/first-preview-url';
import { useCodeRecognitionSetting } from '../../core/code-recognition-setting';

const TYPING_PAUSE_MS = 180;

export interface ComposerLinkPreview {
  source: string;
  format: ContentFormat;
  enabled: boolean;
  /** The text as it will be sent. */
  text: string;
  url: string | null;
}

/** What the composer's preview card shows, a short pause after the last keystroke; null until then. */
export function useComposerLinkPreview(source: string, format: ContentFormat): ComposerLinkPreview | null {
  const enabled = useCodeRecognitionSetting();
  const [preview, setPreview] = useState<ComposerLinkPreview | null>(null);

  useEffect(() => {
    const timer = setTimeout(() => {
      const { text } = applyCodeRecognition(source, format, enabled);
      const url = /https?:\/\//i.test(text) ? firstPreviewUrl(text, format) : null;
      setPreview({ source, format, enabled, text, url });
    }, TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [source, format, enabled]);

  // After a change the state holds the earlier result until the timer fires; this hides it in the
  // same render.
  const isCurrent = preview?.source === source && preview.format === format && preview.enabled === enabled;
  return isCurrent ? preview : null;
}
