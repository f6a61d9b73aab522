/** Each person's newest entry; of two with the same time, the first. */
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
