import type { EmojiMartData } from '@emoji-mart/data';

/** The data needed to complete a shortcode. */
export interface StandardEmoji {
  readonly id: string;
  readonly name: string;
  readonly native: string;
  readonly keywords: readonly string[];
}

const searchLists = new WeakMap<EmojiMartData, readonly StandardEmoji[]>();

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
