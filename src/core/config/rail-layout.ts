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
  normalizeRailLayout(
    layout.flatMap((item): RailItem[] => {
      if (item.type === 'folder') return [{ ...item, keys: item.keys.filter((other) => other !== key) }];
      return item.key === key ? [] : [item];
    }),
  );
