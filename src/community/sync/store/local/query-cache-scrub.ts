// Removes or changes individual items in all data of the query cache, regardless of its structure.
import type { QueryClient } from '@tanstack/react-query';

type Item = Readonly<Record<string, unknown>>;
/** Returns the same item if unchanged, or `undefined` to remove it. */
type Change = (item: Item) => Item | undefined;

const MAX_DEPTH = 4;

export const removeFromQueryCache = (queryClient: QueryClient, id: string): void =>
  changeItems(queryClient, (item) => (item.id === id || item.rumorId === id ? undefined : item));

/** Empties an author's messages but keeps their position. */
export const redactAuthorInQueryCache = (
  queryClient: QueryClient,
  pubkey: string,
  keepTags: ReadonlySet<string>,
): void =>
  changeItems(queryClient, (item) => {
    const isTheirs = item.pubkey === pubkey || item.author === pubkey;
    if (!isTheirs || (typeof item.content !== 'string' && item.preview === undefined)) return item;
    const { preview: _preview, ...rest } = item;
    const isKept = (tag: unknown) => Array.isArray(tag) && keepTags.has(tag[0] as string);
    return {
      ...rest,
      ...(typeof item.content === 'string' && { content: '' }),
      ...(Array.isArray(item.tags) && { tags: item.tags.filter(isKept) }),
    };
  });

function changeItems(queryClient: QueryClient, change: Change): void {
  for (const query of queryClient.getQueryCache().getAll()) {
    const { data, dataUpdatedAt } = query.state;
    const next = changeWithin(data, change, MAX_DEPTH);
    // Keeps the age, so that stale data is still refetched.
    if (next !== data) queryClient.setQueryData(query.queryKey, next ?? null, { updatedAt: dataUpdatedAt });
  }
}

/** Unchanged parts keep their identity. */
function changeWithin(value: unknown, change: Change, depth: number): unknown {
  if (Array.isArray(value)) {
    if (depth === 0) return value;
    const items = value.map((item: unknown) => changeWithin(item, change, depth - 1));
    const isSame = items.every((item, index) => item === value[index]);
    return isSame ? value : items.filter((item, index) => item !== undefined || value[index] === undefined);
  }
  if (!isPlainRecord(value)) return value;
  const changed = change(value);
  if (changed !== value || depth === 0) return changed;
  const members = Object.entries(value).map(([key, member]) => [key, changeWithin(member, change, depth - 1)] as const);
  return members.every(([key, member]) => member === value[key]) ? value : Object.fromEntries(members);
}

function isPlainRecord(value: unknown): value is Item {
  if (typeof value !== 'object' || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}
