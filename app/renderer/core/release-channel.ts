/**
 * Derives a release channel from a version: 1.2.0-Beta.3 gives id "beta"; unknown tags label
 * themselves, and versions without a matching tag are stable.
 */
export interface ReleaseChannel {
  id: string;
  label: string;
}

const LABELS: Record<string, string> = { beta: 'Beta', alpha: 'Alpha', rc: 'Release candidate' };

export function releaseChannelOf(version: string): ReleaseChannel {
  const tag = /^\d+\.\d+\.\d+-([A-Za-z0-9]+)(?=[.-]|$)/.exec(version)?.[1]?.toLowerCase();
  if (!tag) return { id: 'stable', label: 'Стабильный' };
  return { id: tag, label: Object.hasOwn(LABELS, tag) ? LABELS[tag]! : tag };
}
