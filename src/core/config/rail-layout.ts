// The order of the navigation rail, as arranged by the user.
import type { RailItem } from './app-config.ts';

/** Removes duplicate keys and folders, and dissolves folders with fewer than two keys. */
export function normalizeRailLayout(layout: readonly RailItem[]): RailItem[] {
  const seen = new Set<string>();
  const folders = new Set<string>();
  const place = (key: string) => !seen.has(key) && seen.add(key);
  return layout.flatMap((item): RailItem[] => {
    if (item.type === 'item') return place(item.key) ? [item] : [];
    if (folders.has(item.id)) return [];
    folders.add(item.id);
    const keys = item.keys.filter(place);
    const [first] = keys;
    if (first === undefined) return [];
    return keys.length === 1 ? [{ type: 'item', key: first }] : [{ ...item, keys }];
  });
}

export const removeRailKey = (layout: readonly RailItem[], key: string): RailItem[] =>
  filterRailKeys(layout, (other) => other !== key);

/**
 * Merges the layouts of two devices that started with `before`. Keys that either has added or removed are added or
 * removed. The order and the folders are those of `edited` if it has changed them, otherwise those of `current`.
 */
export function mergeRailLayouts(
  before: readonly RailItem[],
  edited: readonly RailItem[],
  current: readonly RailItem[],
): RailItem[] {
  const keptOf = (layout: readonly RailItem[], other: readonly RailItem[]) =>
    JSON.stringify(filterRailKeys(layout, (key) => keysOf(other).includes(key)));
  const isArranged = keptOf(before, edited) !== keptOf(edited, before);
  const [layout, other] = isArranged ? [edited, current] : [current, edited];
  const [old, known, others] = [keysOf(before), keysOf(layout), keysOf(other)];
  // At the top, as when the user pins something.
  const added = others.filter((key) => !old.includes(key) && !known.includes(key));
  const kept = filterRailKeys(layout, (key) => others.includes(key) || !old.includes(key));
  return normalizeRailLayout([...added.map((key) => ({ type: 'item', key }) as const), ...kept]);
}

const keysOf = (layout: readonly RailItem[]): readonly string[] =>
  layout.flatMap((item) => (item.type === 'item' ? [item.key] : item.keys));

const filterRailKeys = (layout: readonly RailItem[], isKept: (key: string) => boolean): RailItem[] =>
  normalizeRailLayout(
    layout.flatMap((item): RailItem[] => {
      if (item.type === 'folder') return [{ ...item, keys: item.keys.filter(isKept) }];
      return isKept(item.key) ? [item] : [];
    }),
  );
