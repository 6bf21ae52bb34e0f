/** Undefined values are left out of what is sent. */
export type Metrics = Record<string, unknown>;

/** An entry of a statistics report, or another object whose fields may be missing. */
export type Stats = object | null | undefined;

const LONGEST_TEXT = 160;

/**
 * Optional chaining turns a missing object into undefined, so the readers below need no check of
 * their own.
 */
const fieldOf = (stats: Stats, name: string): unknown => (stats as Metrics | null | undefined)?.[name];

export function numberOf(stats: Stats, name: string): number | undefined {
  const value = fieldOf(stats, name);
  // NaN and the infinities count as missing, like values of another type.
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}

export function textOf(stats: Stats, name: string): string | undefined {
  const value = fieldOf(stats, name);
  // An empty string counts as missing, which lets a fallback with ?? take over.
  return typeof value === 'string' && value !== '' ? value.slice(0, LONGEST_TEXT) : undefined;
}

export function flagOf(stats: Stats, name: string): boolean | undefined {
  const value = fieldOf(stats, name);
  return typeof value === 'boolean' ? value : undefined;
}

export function rounded(value: number | undefined, decimals = 2): number | undefined {
  // With two decimals, 12.3456 becomes 1234.56, rounds to 1235 and returns as 12.35.
  const scale = 10 ** decimals;
  return value === undefined ? undefined : Math.round(value * scale) / scale;
}

export const millisecondsOf = (stats: Stats, name: string): number | undefined => {
  const seconds = numberOf(stats, name);
  // The conversion comes before the rounding, so 0.0123456 seconds keeps its precision and gives
  // 12.35.
  return seconds === undefined ? undefined : rounded(seconds * 1000);
};

/**
 * Drops undefined only; null, 0 and false stay.
 */
export const withoutMissing = (metrics: Metrics): Metrics =>
  Object.fromEntries(Object.entries(metrics).filter(([, value]) => value !== undefined));

/**
 * mediaType is consulted only when kind is missing or empty.
 */
const isVideo = (stats: Stats) => (textOf(stats, 'kind') ?? textOf(stats, 'mediaType')) === 'video';

/** The statistics of one track. */
export class StatsReport {
  private readonly entries: readonly object[];

  constructor(report: RTCStatsReport | undefined) {
    // The iterator of values() can be walked once, so an array is kept for repeated searches.
    this.entries = report ? [...report.values()] : [];
  }

  entry(id: string | undefined): Stats {
    return id ? this.entries.find((entry) => textOf(entry, 'id') === id) : undefined;
  }

  ofType(type: string): readonly object[] {
    return this.entries.filter((entry) => textOf(entry, 'type') === type);
  }

  videos(type: string): readonly object[] {
    return this.ofType(type).filter(isVideo);
  }
}
