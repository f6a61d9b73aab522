import type { NostrFilter } from '../contracts/events.ts';
import type { DbUsage, KvEntry, KvUsage, RumorStore, SarvikDB } from '../contracts/store.ts';
import { FOLDED_PREFIX } from '../names/kv-prefixes.ts';

/** How much of the key-value store each group of keys uses, in bytes of UTF-8, largest first. */
export function kvUsage(entries: readonly KvEntry[]): KvUsage {
  const groups = new Map<string, { group: string; entries: number; bytes: number }>();
  const encoder = new TextEncoder();
  const utf8Length = (text: string) => encoder.encode(text).length;
  let total = 0;
  for (const { key, value } of entries) {
    const bytes = utf8Length(key) + utf8Length(jsonOf(value));
    const name = groupOf(key);
    const group = groups.get(name) ?? { group: name, entries: 0, bytes: 0 };
    group.entries++;
    group.bytes += bytes;
    groups.set(name, group);
    total += bytes;
  }
  const sorted = [...groups.values()].sort((a, b) => b.bytes - a.bytes || (a.group < b.group ? -1 : 1));
  return { entries: entries.length, bytes: total, groups: sorted };
}

/** Folded values share a prefix, so their group includes the next part of the key. */
const groupOf = (key: string): string =>
  key
    .split(':')
    .slice(0, key.startsWith(FOLDED_PREFIX) ? 2 : 1)
    .join(':');

function jsonOf(value: unknown): string {
  try {
    return JSON.stringify(value) ?? '';
  } catch {
    return '';
  }
}

/** The number of events per tenant, without empty tenants and those that can't be counted. */
export async function tenantUsage(db: SarvikDB): Promise<DbUsage['tenants']> {
  const ids = (await db.tenantIds()).sort();
  const counts = await Promise.all(ids.map((id) => countOrZero(db.tenant(id), {})));
  return ids.map((id, index) => ({ id, rumors: counts[index] ?? 0 })).filter(({ rumors }) => rumors > 0);
}

export async function countOrZero(store: RumorStore, filter: NostrFilter): Promise<number> {
  try {
    return (await store.count([filter])).count;
  } catch {
    return 0;
  }
}
