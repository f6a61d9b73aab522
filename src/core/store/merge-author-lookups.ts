import type { NostrFilter, Rumor } from '../contracts/events.ts';
import { nextTask } from './next-task.ts';

interface Waiter {
  readonly author: string;
  readonly resolve: (rows: Rumor[]) => void;
  readonly reject: (error: unknown) => void;
}

/**
 * Merges lookups that differ only in their author into one query, because a list of fifty users requests fifty profiles
 * within one render. The returned function gives `undefined` for filters that can't be merged.
 */
export function mergeAuthorLookups(query: (filters: readonly NostrFilter[]) => Promise<Rumor[]>) {
  const pending = new Map<string, { readonly filter: NostrFilter; readonly waiters: Waiter[] }>();

  async function flush(key: string): Promise<void> {
    const lookup = pending.get(key);
    if (!lookup) return;
    pending.delete(key);
    const { filter, waiters } = lookup;
    try {
      const rows = await query([{ ...filter, authors: [...new Set(waiters.map(({ author }) => author))] }]);
      const byAuthor = new Map<string, Rumor[]>(waiters.map(({ author }) => [author, []]));
      for (const row of rows) byAuthor.get(row.pubkey)?.push(row);
      for (const { author, resolve } of waiters) resolve((byAuthor.get(author) ?? []).map((row) => ({ ...row })));
    } catch (error) {
      for (const { reject } of waiters) reject(error);
    }
  }

  return (filters: readonly NostrFilter[], signal?: AbortSignal): Promise<Rumor[]> | undefined => {
    const [filter, other] = filters;
    const key = filter && !other ? eventStoreBatchKey(filter) : undefined;
    const author = filter?.authors?.[0];
    if (!filter || key === undefined || author === undefined) return undefined;
    return new Promise((resolve, reject) => {
      signal?.throwIfAborted();
      signal?.addEventListener('abort', () => reject(signal.reason), { once: true });
      let lookup = pending.get(key);
      if (!lookup) {
        pending.set(key, (lookup = { filter, waiters: [] }));
        nextTask(() => void flush(key));
      }
      lookup.waiters.push({ author, resolve, reject });
    });
  };
}

/** Everything but the author. `undefined` for filters whose answers depend on more than the author's own events. */
function eventStoreBatchKey(filter: NostrFilter): string | undefined {
  const { authors, kinds, limit, since, until, ids, search, ...tags } = filter;
  const bounded = [limit, since, until, ids, search].some((field) => field !== undefined);
  if (authors?.length !== 1 || !kinds?.length || bounded) return undefined;
  const fields = Object.entries({ kinds, ...tags }).filter(([, values]) => values !== undefined);
  return JSON.stringify(fields.sort(([a], [b]) => (a < b ? -1 : 1)));
}
