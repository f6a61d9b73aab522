/** What has still to be fetched: the keys that the items name and `seen` lacks, in an order that doesn't change. */
export function unseenKeys<Item>(
  items: Iterable<Item>,
  seen: { has(key: string): boolean },
  keyOf: (item: Item) => string | undefined,
): string[] {
  const keys = new Set(Array.from(items, keyOf));
  return [...keys].flatMap((key) => (key && !seen.has(key) ? [key] : [])).toSorted();
}
