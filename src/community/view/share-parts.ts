/**
 * Returns the new record, but reuses each property of the last one that is equal. So components that only read some
 * properties aren't rendered for changes of others.
 */
export function shareParts<Whole extends object>(last: Whole | undefined, next: Whole): Whole {
  if (!last) return next;
  const before = new Map<string, unknown>(Object.entries(last));
  const parts = Object.entries(next).map(([name, part]: [string, unknown]) => {
    const known = before.get(name);
    return [name, isSame(known, part) ? known : part];
  });
  return Object.fromEntries(parts) as Whole;
}

/** Deep equality for fold results: rows, which are compared by identity, and arrays, sets, maps and small records. */
function isSame(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (Array.isArray(a) && Array.isArray(b)) return a.length === b.length && a.every((each, at) => isSame(each, b[at]));
  if (a instanceof Set && b instanceof Set) return a.size === b.size && [...a].every((each) => b.has(each));
  if (a instanceof Map && b instanceof Map) return isSame([...a], [...b]);
  return isRecord(a) && isRecord(b) && isSame(Object.entries(a), Object.entries(b));
}

const isRecord = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype;
