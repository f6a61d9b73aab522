import type { EmojiMartData } from '@emoji-mart/data';
import { useEffect, useState } from 'react';

/** The data needed to complete a shortcode. */
export interface StandardEmoji {
  readonly id: string;
  readonly name: string;
  readonly native: string;
  readonly keywords: readonly string[];
}

let loading: Promise<EmojiMartData> | undefined;
let loaded: EmojiMartData | undefined;
const searchLists = new WeakMap<EmojiMartData, readonly StandardEmoji[]>();

/** Loads the names of all emoji on demand, because they are too large for the initial script. */
export function loadEmojiData(): Promise<EmojiMartData> {
  loading ??= import('@emoji-mart/data').then(
    (module) => (loaded = module.default as EmojiMartData),
    (error: unknown) => {
      // The next colon triggers another attempt.
      loading = undefined;
      throw error;
    },
  );
  return loading;
}

export const loadedEmojiData = (): EmojiMartData | undefined => loaded;

/** The emoji data; `undefined` until it has loaded. Loading starts when it is first needed. */
export function useEmojiData(enabled: boolean): EmojiMartData | undefined {
  const [data, setData] = useState(loaded);
  useEffect(() => {
    if (!enabled || data) return undefined;
    let isHere = true;
    loadEmojiData().then(
      (emojis) => isHere && setData(emojis),
      () => {}, // Custom emoji are still offered.
    );
    return () => {
      isHere = false;
    };
  }, [enabled, data]);
  return data;
}

export function emojiSearchList(data: EmojiMartData): readonly StandardEmoji[] {
  const known = searchLists.get(data) ?? flattenEmojiData(data);
  searchLists.set(data, known);
  return known;
}

function flattenEmojiData({ emojis, aliases }: EmojiMartData): StandardEmoji[] {
  const aliasesOf = new Map<string, string[]>();
  for (const [alias, id] of Object.entries(aliases)) aliasesOf.set(id, [...(aliasesOf.get(id) ?? []), alias]);
  return Object.entries(emojis).flatMap(([id, { name, keywords, skins }]) => {
    const native = skins[0]?.native;
    return native ? [{ id, name, native, keywords: [...keywords, ...(aliasesOf.get(id) ?? [])] }] : [];
  });
}

/** The emoji of a shortcode, which may be an older alias. */
export function lookupNativeEmoji(shortcode: string): string | undefined {
  const id = shortcode.toLowerCase();
  if (!loaded) return undefined;
  const { emojis, aliases } = loaded;
  const emoji = ownValue(emojis, id) ?? ownValue(emojis, ownValue(aliases, id) ?? '');
  return emoji?.skins[0]?.native;
}

const ownValue = <Value>(record: Readonly<Record<string, Value>>, key: string): Value | undefined =>
  Object.hasOwn(record, key) ? record[key] : undefined;
