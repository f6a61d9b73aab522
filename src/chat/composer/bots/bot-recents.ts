import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { botRecentsKey } from '#src/core/names/storage-keys.ts';
import { list, text, valueOf } from '#src/core/shapes.ts';
import type { BotCommandEntry } from './command-list.ts';

const MAX_RECENTS = 8;

export const botRecentOf = ({ bot, command }: BotCommandEntry): string => `${bot}:${command.name}`;

/** The commands that the account has run most recently, newest first. */
export function readBotRecents(pubkey: string | undefined): readonly string[] {
  try {
    return valueOf(list(text), JSON.parse(readLocal(botRecentsKey(pubkey)) ?? '')) ?? [];
  } catch {
    return []; // Nothing was stored.
  }
}

export function addBotRecent(
  pubkey: string | undefined,
  recents: readonly string[],
  entry: BotCommandEntry,
): readonly string[] {
  const next = [...new Set([botRecentOf(entry), ...recents])].slice(0, MAX_RECENTS);
  writeLocal(botRecentsKey(pubkey), JSON.stringify(next));
  return next;
}
