/**
 * Makes damaged copies of a JSON value, putting each odd value at each path, the root included.
 * The odd values are kept as JSON text, so that every copy gets fresh ones and `__proto__` becomes
 * an own member. The value {a: [1]} has three paths and so gives 3 × 14 = 42 copies.
 */
const ODD_VALUES = [
  'null',
  'true',
  '-1',
  '1e999',
  '""',
  '"constructor"',
  '"__proto__"',
  '"\\ud800"',
  '[]',
  '[null]',
  '{}',
  '{"__proto__":{"polluted":1}}',
  `"${'a'.repeat(100_000)}"`,
  `${'['.repeat(5000)}${']'.repeat(5000)}`,
];

/** Copies of the value, each with one member replaced by an odd value. */
export function* variants(value: unknown): Generator<unknown> {
  const text = JSON.stringify(value);
  const paths: string[][] = [[]];
  // The loop also visits the paths that it appends, and so reaches every depth.
  for (const path of paths) {
    const member = path.reduce<unknown>((parent, name) => (parent as Record<string, unknown>)[name], value);
    if (typeof member === 'object' && member !== null) {
      paths.push(...Object.keys(member).map((name) => [...path, name]));
    }
  }
  for (const path of paths) {
    for (const odd of ODD_VALUES) {
      // The wrapper gives the root a parent, so that the empty path can replace the whole value.
      const copy = { root: JSON.parse(text) };
      const names = ['root', ...path];
      const last = names.pop() ?? '';
      const parent = names.reduce<Record<string, unknown>>((at, name) => at[name] as never, copy);
      parent[last] = JSON.parse(odd);
      yield copy.root;
    }
  }
}
