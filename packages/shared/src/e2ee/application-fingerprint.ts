/**
 * JSON text with the members of every object sorted by the code units of their names. Built by hand, because an object
 * would list number-like names first.
 */
export function applicationFingerprint(value: unknown): string {
  return fingerprintOf(value) ?? 'null';
}

function fingerprintOf(value: unknown): string | undefined {
  if (typeof value !== 'object' || value === null) return JSON.stringify(value);
  if (Array.isArray(value)) return `[${value.map(applicationFingerprint).join(',')}]`;
  const members: string[] = [];
  for (const name of Object.keys(value).sort()) {
    const member = fingerprintOf((value as Record<string, unknown>)[name]);
    if (member !== undefined) members.push(`${JSON.stringify(name)}:${member}`);
  }
  return `{${members.join(',')}}`;
}
