// Differences between two values, so that a large value needn't be sent to a worker and back each time. Unchanged parts
// keep their identity.

export type Change =
  | { readonly whole: unknown }
  /** The changed properties of an object, by name. */
  | { readonly members: Readonly<Record<string, Change>> }
  /** In a list, a set or a map: `removed` items from index `at` on are replaced by `added`. */
  | { readonly at: number; readonly removed: number; readonly added: readonly unknown[] };

/** Returns `undefined` if the values are equal. */
export function changeBetween(before: unknown, after: unknown): Change | undefined {
  const [old, next] = [itemsOf(before), itemsOf(after)];
  if (old && next && typeOf(before) === typeOf(after)) return changeOfItems(old, next);
  if (!isRecord(before) || !isRecord(after)) return isEqual(before, after) ? undefined : { whole: after };
  const members = namesOf(before, after).flatMap((name) => {
    const change = changeBetween(before[name], after[name]);
    return change ? [[name, change] as const] : [];
  });
  return members.length > 0 ? { members: Object.fromEntries(members) } : undefined;
}

/** `before` is the value that the change was computed from, or a copy of it. */
export function applyChange(before: unknown, change: Change | undefined): unknown {
  if (!change) return before;
  if ('whole' in change) return change.whole;
  if ('members' in change) {
    const known = before as Readonly<Record<string, unknown>>;
    const members = Object.entries(change.members).map(([name, each]) => [name, applyChange(known[name], each)]);
    return { ...known, ...Object.fromEntries(members) };
  }
  const items = (itemsOf(before) ?? []).toSpliced(change.at, change.removed, ...change.added);
  if (before instanceof Map) return new Map(items as [unknown, unknown][]);
  return before instanceof Set ? new Set(items) : items;
}

function changeOfItems(before: readonly unknown[], after: readonly unknown[]): Change | undefined {
  const shorter = Math.min(before.length, after.length);
  let at = 0;
  while (at < shorter && isEqual(before[at], after[at])) at++;
  let atEnd = 0;
  while (atEnd < shorter - at && isEqual(before.at(-1 - atEnd), after.at(-1 - atEnd))) atEnd++;
  const removed = before.length - at - atEnd;
  const added = after.slice(at, after.length - atEnd);
  return removed > 0 || added.length > 0 ? { at, removed, added } : undefined;
}

function isEqual(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (a instanceof Uint8Array && b instanceof Uint8Array) {
    return a.length === b.length && a.every((byte, index) => byte === b[index]);
  }
  const [items, others] = [itemsOf(a), itemsOf(b)];
  if (items && others) {
    return (
      typeOf(a) === typeOf(b) &&
      items.length === others.length &&
      items.every((item, index) => isEqual(item, others[index]))
    );
  }
  if (!isRecord(a) || !isRecord(b)) return false;
  return namesOf(a, b).every((name) => isEqual(a[name], b[name]));
}

const namesOf = (a: object, b: object): string[] => [...new Set([...Object.keys(a), ...Object.keys(b)])];

const itemsOf = (value: unknown): readonly unknown[] | undefined =>
  Array.isArray(value) ? value : value instanceof Map || value instanceof Set ? [...value] : undefined;

const typeOf = (value: unknown): unknown => (value as object).constructor;

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !(value instanceof Uint8Array) && !itemsOf(value);
