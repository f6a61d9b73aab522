// Takes single items out of everything that the query cache holds, whatever the shape of its data.
import type { QueryClient } from '@tanstack/react-query';

type Item = Readonly<Record<string, unknown>>;
/** The item itself when it stays as it is; undefined takes it out. */
type Change = (item: Item) => Item | undefined;

const MAX_DEPTH = 4;

export const removeFromQueryCache = (queryClient: QueryClient, id: string): void =>
  changeItems(queryClient, (item) => (item.id === id || item.rumorId === id ? undefined : item));

/** What an author has written loses its words and keeps its place. */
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
    // As old as before, so that what was due to be fetched is fetched.
    if (next !== data) queryClient.setQueryData(query.queryKey, next ?? null, { updatedAt: dataUpdatedAt });
  }
}

/** Parts without a change keep their identity. */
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
