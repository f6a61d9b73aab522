// The custom emoji of an account as last assembled, so that they are available at start-up.
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { customEmojisKey } from '#src/core/names/storage-keys.ts';
import type { PackEmoji } from './emoji-pack.ts';

export interface StoredCustomEmoji extends PackEmoji {
  /** The coordinate and the title of the emoji's pack. */
  readonly packCoord?: string;
  readonly packName?: string;
}

export function loadCustomEmojis(pubkey: string): readonly StoredCustomEmoji[] {
  try {
    const stored: unknown = JSON.parse(readLocal(customEmojisKey(pubkey)) ?? '');
    return Array.isArray(stored) ? (stored as StoredCustomEmoji[]) : [];
  } catch {
    return []; // Nothing was stored.
  }
}

export const saveCustomEmojis = (pubkey: string, emojis: readonly StoredCustomEmoji[]): void =>
  void writeLocal(customEmojisKey(pubkey), JSON.stringify(emojis));

export const hasCustomEmojis = (pubkey: string): boolean => loadCustomEmojis(pubkey).length > 0;
