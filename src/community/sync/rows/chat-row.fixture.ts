// For tests: rows of a channel. Short names become ids and keys.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { ChatRow } from './types.ts';

/** The default time of a row. Tests set the clock to it. */
export const NOW_MS = 1_700_000_000_000;

export const idOf = (name: string): EventId => bytesToHex(sha256(utf8ToBytes(name))) as EventId;
export const personOf = (name: string): Pubkey => idOf(`person ${name}`) as string as Pubkey;

interface RowInput extends Partial<Pick<ChatRow, 'kind' | 'content' | 'tags' | 'ms'>> {
  /** The message that the row refers to. */
  readonly on?: string;
}

export function rowOf(id: string, author: string, { on, ms = NOW_MS, tags = [], ...input }: RowInput = {}): ChatRow {
  return {
    rumorId: idOf(id),
    author: personOf(author),
    kind: 9,
    content: id,
    ms,
    createdAt: Math.floor(ms / 1000),
    tags: on === undefined ? tags : [['e', idOf(on)], ...tags],
    ...input,
  };
}
