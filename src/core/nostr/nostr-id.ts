import { bytesToHex } from '@noble/hashes/utils.js';
import { parseEventId, parsePubkey, type EventId, type Pubkey } from '../contracts/ids.ts';
import { readBech32, wordsToBytes } from './bech32.ts';
import type { AddressCoordinate } from './nip19.ts';

export type NostrId =
  | { readonly kind: 'profile'; readonly pubkey: Pubkey; readonly relays?: readonly string[] }
  | {
      readonly kind: 'event';
      readonly eventId: EventId;
      readonly relays?: readonly string[];
      readonly author?: Pubkey;
    }
  | { readonly kind: 'addr'; readonly addr: AddressCoordinate; readonly relays: readonly string[] };

const utf8 = new TextDecoder();

/** Parses a shared reference to a profile or an event (NIP-19). */
export function parseNostrId(text: string): NostrId | undefined {
  const { prefix, words } = (/^n(?:pub|ote|profile|event|addr)1/i.test(text) && readBech32(text)) || {};
  const bytes = words && wordsToBytes(words);
  if (!bytes) return undefined;
  if (prefix === 'npub') return profile(bytes);
  if (prefix === 'note') return event(bytes);
  const fields = readFields(bytes);
  const relays = fields.filter(({ type }) => type === 1).map(({ value }) => utf8.decode(value));
  const [special, author, kind] = [0, 2, 3].map((type) => fields.find((field) => field.type === type)?.value);
  if (!special) return undefined;
  if (prefix === 'nprofile') return profile(special, relays);
  if (prefix === 'nevent') return event(special, relays, author);
  const pubkey = author && parsePubkey(bytesToHex(author));
  if (!pubkey || kind?.length !== 4) return undefined;
  const addr = { kind: Number.parseInt(bytesToHex(kind), 16), pubkey, identifier: utf8.decode(special) };
  return { kind: 'addr', addr, relays };
}

/** Each field consists of its type, its length and its value. */
function readFields(bytes: Uint8Array): { readonly type: number; readonly value: Uint8Array }[] {
  const fields = [];
  for (let at = 0; at < bytes.length;) {
    const [type = 0, length = Infinity] = bytes.subarray(at, at + 2);
    const end = at + 2 + length;
    if (end > bytes.length) return [];
    fields.push({ type, value: bytes.subarray(at + 2, end) });
    at = end;
  }
  return fields;
}

function profile(key: Uint8Array, relays?: readonly string[]): NostrId | undefined {
  const pubkey = parsePubkey(bytesToHex(key));
  return pubkey && { kind: 'profile', pubkey, relays };
}

function event(id: Uint8Array, relays?: readonly string[], author?: Uint8Array): NostrId | undefined {
  const eventId = parseEventId(bytesToHex(id));
  return eventId && { kind: 'event', eventId, relays, author: author && parsePubkey(bytesToHex(author)) };
}
