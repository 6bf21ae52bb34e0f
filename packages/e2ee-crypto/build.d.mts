/**
 * Types the two builds; the release one resolves to its executable's path.
 */
export function buildCore(target?: string): Promise<void>;
export function buildRelease(node?: string): Promise<string>;
