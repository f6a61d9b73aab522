// Merges concurrent edits of the areas, so that saving only changes what the user has edited.
import { isRecord } from '#src/core/shapes.ts';
import { joinRaw } from './serialize-catalog.ts';
import type { CatalogContent } from './types.ts';

/**
 * Keeps what was changed here since the catalog was `was`, and takes everything else from `others`. Deletions by either
 * side win.
 */
export function joinCatalogs(was: CatalogContent, own: CatalogContent, others: CatalogContent): CatalogContent {
  const [before, mine, theirs] = [was, own, others].map(({ areas, categories, groups }) => ({
    areas,
    groups,
    ...(categories && { categories }),
  })) as [CatalogContent, CatalogContent, CatalogContent];
  return { ...(joinValues(before, mine, theirs) as CatalogContent), raw: joinRaw(own.raw, others.raw) };
}

/** Adds the contents of a file to the catalog. For items in both, the file's version is used. */
export function importCatalog(current: CatalogContent, file: CatalogContent): CatalogContent {
  const categories = (current.categories ?? file.categories) && join(current.categories, file.categories);
  return {
    areas: join(current.areas, file.areas),
    groups: join(current.groups, file.groups),
    ...(categories && { categories }),
    raw: joinRaw(file.raw, current.raw),
  };
}

function join<Item extends { readonly id: string }>(current: readonly Item[] = [], file: readonly Item[] = []): Item[] {
  return [...new Map([...current, ...file].map((item) => [item.id, item])).values()];
}

type Item = string | { readonly id: string };
const idOf = (item: Item): string => (typeof item === 'string' ? item : item.id);
const isItemList = (value: unknown): value is readonly Item[] =>
  Array.isArray(value) && value.every((item) => typeof item === 'string' || (isRecord(item) && 'id' in item));
const isSame = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);

function joinValues(was: unknown, own: unknown, others: unknown): unknown {
  if (isSame(own, was) || isSame(own, others)) return others;
  if (isSame(others, was)) return own;
  if (isItemList(own) && isItemList(others)) return joinItems(isItemList(was) ? was : [], own, others);
  if (isRecord(own) && isRecord(others)) return joinFields(isRecord(was) ? was : {}, own, others);
  return own;
}

type Fields = Readonly<Record<string, unknown>>;

const joinFields = (was: Fields, own: Fields, others: Fields): Fields =>
  Object.fromEntries(
    Object.keys({ ...others, ...own }).flatMap((key) => {
      const value = joinValues(was[key], own[key], others[key]);
      return value === undefined ? [] : [[key, value]];
    }),
  );

function joinItems(was: readonly Item[], own: readonly Item[], others: readonly Item[]): Item[] {
  const mapOf = (items: readonly Item[]) => new Map(items.map((item) => [idOf(item), item]));
  const [before, mine, theirs] = [mapOf(was), mapOf(own), mapOf(others)];
  const isMoved = !isSame(
    own.map(idOf).filter((id) => before.has(id)),
    was.map(idOf).filter((id) => mine.has(id)),
  );
  const order = isMoved ? [...mine.keys(), ...theirs.keys()] : [...theirs.keys(), ...mine.keys()];
  return [...new Set(order)].flatMap((id) => {
    const [former, ownItem, otherItem] = [before.get(id), mine.get(id), theirs.get(id)];
    if (ownItem !== undefined && otherItem !== undefined) return [joinValues(former, ownItem, otherItem) as Item];
    return former === undefined ? [(ownItem ?? otherItem)!] : [];
  });
}
