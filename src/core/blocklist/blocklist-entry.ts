// Entries of the operator's blocklist. Each names its target by a hash, so the list doesn't reveal who is blocked.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import type { NostrEvent } from '../contracts/events.ts';
import { isHex64, type Pubkey } from '../contracts/ids.ts';
import { verifyEvent } from '../relay/verify-events.ts';

export const BLOCKLIST_KIND = 37_307;

export type BlocklistScope = 'community' | 'user';

export interface BlocklistEntry {
  readonly hash: string;
  readonly scope: BlocklistScope;
  readonly status: 'blocked' | 'lifted';
  readonly createdAt: number;
  readonly id: string;
}

export function blocklistHash(id: string, scope: BlocklistScope = 'community'): string {
  const hex = id.toLowerCase();
  if (!isHex64(hex)) throw new Error(`a ${scope === 'user' ? 'pubkey' : 'community id'} is 64 hex characters`);
  const label = utf8ToBytes(`sarvik/blocklist/${scope}/v1\0`);
  return bytesToHex(sha256(concatBytes(label, hexToBytes(hex))));
}

/** `undefined` unless the event is a valid entry, signed by one of the operator's keys. */
export function parseBlocklistEntry(event: NostrEvent, authors: readonly Pubkey[]): BlocklistEntry | undefined {
  const tag = (name: string) => event.tags.find(([key]) => key === name)?.[1];
  if (event.kind !== BLOCKLIST_KIND || !authors.some((author) => author === event.pubkey) || tag('v') !== '1') return;
  const [hash, scope, status] = [tag('d'), tag('scope'), tag('status')];
  if (!isHex64(hash) || (scope !== 'community' && scope !== 'user')) return undefined;
  if ((status !== 'blocked' && status !== 'lifted') || !verifyEvent(event)) return undefined;
  return { hash, scope, status, createdAt: event.created_at, id: event.id };
}

/** The newer entry wins; on equal timestamps the lower id. */
export const replacesEntry = (entry: BlocklistEntry, old: BlocklistEntry): boolean =>
  entry.createdAt > old.createdAt || (entry.createdAt === old.createdAt && entry.id < old.id);
