// The users that an account blocks, as stored on this device, so that they are hidden before any relay has answered.
import { muteListCopyName } from '#src/core/names/kv-prefixes.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import type { Edition } from '../own/editions.ts';

export interface MuteListCopy {
  readonly pubkeys: readonly string[];
  /** The edition of the list. Older builds didn't store it. */
  readonly version?: Edition;
}

/** Older builds stored only the public keys. */
export function parseMuteListCopy(value: unknown): MuteListCopy {
  if (Array.isArray(value)) return { pubkeys: textsOf(value) };
  if (typeof value !== 'object' || value === null) return { pubkeys: [] };
  const { pubkeys, version } = value as { readonly pubkeys?: unknown; readonly version?: unknown };
  return { pubkeys: textsOf(pubkeys), ...(isEdition(version) && { version }) };
}

export const loadMuteListCopy = async (pubkey: string): Promise<MuteListCopy> =>
  parseMuteListCopy(await readFolded(muteListCopyName(pubkey)));

/** Never rejects: if storing fails, the list is read from the relays again. */
export function saveMuteListCopy(
  pubkey: string,
  pubkeys: readonly string[],
  event: Edition | undefined,
): Promise<void> {
  const copy: MuteListCopy = { pubkeys, ...(event && { version: { id: event.id, created_at: event.created_at } }) };
  return writeFolded(muteListCopyName(pubkey), copy);
}

const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry): entry is string => typeof entry === 'string') : [];

const isEdition = (value: unknown): value is Edition =>
  typeof value === 'object' &&
  value !== null &&
  'id' in value &&
  typeof value.id === 'string' &&
  'created_at' in value &&
  typeof value.created_at === 'number';
