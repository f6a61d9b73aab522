// Custom emoji (NIP-30): images that texts refer to by a shortcode between colons.
import { createContext, useContext } from 'react';

export interface CustomEmoji {
  /** Unique within a list. */
  readonly shortcode: string;
  readonly url: string;
  /** Address of the pack that contains it. Undefined for the list's own emoji. */
  readonly packCoord?: string;
  readonly packName?: string;
  /** Whether it belongs to the workspace server of the room. */
  readonly workspace?: boolean;
}

export interface CustomEmojis {
  readonly emojis: readonly CustomEmoji[];
  readonly isLoading: boolean;
}

/** The custom emoji that the user can use here. Provided by rooms; empty elsewhere. */
export const CustomEmojisContext = createContext<CustomEmojis>({ emojis: [], isLoading: false });

export const useCustomEmojis = (): CustomEmojis => useContext(CustomEmojisContext);

/** Image URLs by shortcode. */
export type EmojiMap = ReadonlyMap<string, string>;

/** The emoji that an event defines for its own text. */
export function emojiTagMap(tags: readonly (readonly string[])[]): Map<string, string> {
  const emojis = new Map<string, string>();
  for (const [name, shortcode, url] of tags) if (name === 'emoji' && shortcode && url) emojis.set(shortcode, url);
  return emojis;
}

export interface EmojiSection {
  /** The pack's address, "workspace", or empty for the list's own emoji. */
  readonly key: string;
  readonly source: 'pack' | 'workspace' | 'list';
  readonly name?: string | undefined;
  readonly emojis: readonly CustomEmoji[];
}
