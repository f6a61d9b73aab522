// The custom emoji of an account as they were last put together, so that they are there when the program starts.
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { customEmojisKey } from '#src/core/names/storage-keys.ts';
import type { PackEmoji } from './emoji-pack.ts';

export interface StoredCustomEmoji extends PackEmoji {
  /** The address and the title of the pack that it comes from. */
  readonly packCoord?: string;
  readonly packName?: string;
}

export function loadCustomEmojis(pubkey: string): readonly StoredCustomEmoji[] {
  try {
    const stored: unknown = JSON.parse(readLocal(customEmojisKey(pubkey)) ?? '');
    return Array.isArray(stored) ? (stored as StoredCustomEmoji[]) : [];
  } catch {
    return []; // None were stored.
  }
}

export const saveCustomEmojis = (pubkey: string, emojis: readonly StoredCustomEmoji[]): void =>
  void writeLocal(customEmojisKey(pubkey), JSON.stringify(emojis));

export const hasCustomEmojis = (pubkey: string): boolean => loadCustomEmojis(pubkey).length > 0;
