// Users mark and unmark GIFs on several devices. Each of these operations has a date, and for each GIF the last one
// wins, in whatever order devices receive them.
import { flag, number, object, text, valueOf } from '#src/core/shapes.ts';
import { GIF_SHAPE, type Gif } from './gif.ts';

export interface FavoriteGifEntry {
  readonly gif: Gif;
  /** Entries with false are kept forever, because another device may still have the GIF marked. */
  readonly favorite: boolean;
  /** In milliseconds. */
  readonly updatedAt: number;
  /** Decides between operations with the same date. */
  readonly operationId: string;
}

const ENTRY = object({ gif: GIF_SHAPE, favorite: flag, updatedAt: number, operationId: text });

/** Skips unreadable entries. */
export const readFavoriteGifEntries = (input: unknown): FavoriteGifEntry[] =>
  Array.isArray(input) ? input.flatMap((entry) => (valueOf(ENTRY, entry) as FavoriteGifEntry | undefined) ?? []) : [];

export const readGifs = (input: unknown): Gif[] =>
  Array.isArray(input) ? input.flatMap((gif) => (valueOf(GIF_SHAPE, gif) as Gif | undefined) ?? []) : [];

/** One entry for each GIF, latest first. */
export function mergeGifEntrySets(...sets: readonly (readonly FavoriteGifEntry[])[]): readonly FavoriteGifEntry[] {
  const latest = new Map<string, FavoriteGifEntry>();
  for (const entry of sets.flat()) {
    const known = latest.get(entry.gif.id);
    if (!known || laterFirst(entry, known) < 0) latest.set(entry.gif.id, entry);
  }
  return [...latest.values()].toSorted(laterFirst);
}

function laterFirst(a: FavoriteGifEntry, b: FavoriteGifEntry): number {
  if (a.updatedAt !== b.updatedAt) return b.updatedAt - a.updatedAt;
  if (a.operationId === b.operationId) return 0;
  return a.operationId > b.operationId ? -1 : 1;
}
