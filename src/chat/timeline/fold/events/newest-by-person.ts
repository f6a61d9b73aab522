/** What each person said last. Of two at the same time the first one stays. */
export function newestByPerson<Entry extends { readonly pubkey: string; readonly ms: number }>(
  entries: readonly Entry[],
): Map<string, Entry> {
  const newest = new Map<string, Entry>();
  for (const entry of entries) {
    const known = newest.get(entry.pubkey);
    if (!known || entry.ms > known.ms) newest.set(entry.pubkey, entry);
  }
  return newest;
}
