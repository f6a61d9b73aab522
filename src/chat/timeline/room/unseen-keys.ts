/** The keys of the items that aren't in `seen` and so must be fetched, in a stable order. */
export function unseenKeys<Item>(
  items: Iterable<Item>,
  seen: { has(key: string): boolean },
  keyOf: (item: Item) => string | undefined,
): string[] {
  const keys = new Set(Array.from(items, keyOf));
  return [...keys].flatMap((key) => (key && !seen.has(key) ? [key] : [])).toSorted();
}
