// Ids and addresses from outside, read and written without ever failing: what is none gives nothing.
import { concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { isHex64, parsePubkey, type Pubkey } from '../contracts/ids.ts';
import { readBech32, wordsToBytes, writeBech32 } from './bech32.ts';
import { parseNostrId } from './nostr-id.ts';

/** An event id or a public key as events carry it. */
export const isNostrId: (value: unknown) => value is string = isHex64;

/** What an "a" tag or an naddr points at: the newest edition of an addressable event. */
export interface AddressCoordinate {
  readonly kind: number;
  readonly pubkey: string;
  readonly identifier: string;
}

/** Reads kind:pubkey:identifier. The kind is any number: compare it with one you know before you rely on it. */
export function parseAddressCoordinate(text: string | null | undefined): AddressCoordinate | undefined {
  const [kindText, pubkey, ...identifier] = (text ?? '').split(':');
  const kind = Number(kindText);
  if (identifier.length === 0 || !Number.isFinite(kind) || !isNostrId(pubkey)) return undefined;
  return { kind, pubkey, identifier: identifier.join(':') };
}

export const safeNpubEncode = (pubkey: string): string | undefined =>
  isNostrId(pubkey) ? writeBech32('npub', hexToBytes(pubkey)) : undefined;

/** Enough of a person's key to recognise it. */
export function shortNpub(pubkey: string): string {
  const npub = safeNpubEncode(pubkey);
  return npub ? `${npub.slice(0, 12)}…${npub.slice(-6)}` : pubkey.slice(0, 16);
}

interface EventPointer {
  readonly id: string;
  readonly author?: string;
  readonly relays?: readonly string[];
  readonly kind?: number;
}

/** An author that is no key is left out. */
export function safeNeventEncode({ id, author, relays = [], kind }: EventPointer): string | undefined {
  if (!isNostrId(id)) return undefined;
  return writeFields('nevent', [
    [KIND, kind === undefined ? [] : [uint32(kind)]],
    [AUTHOR, isNostrId(author) ? [hexToBytes(author)] : []],
    [RELAY, relays.map(utf8ToBytes)],
    [SPECIAL, [hexToBytes(id)]],
  ]);
}

export function safeNaddrEncode({
  kind,
  pubkey,
  identifier,
  relays = [],
}: AddressCoordinate & { readonly relays?: readonly string[] }): string | undefined {
  if (!isNostrId(pubkey)) return undefined;
  return writeFields('naddr', [
    [KIND, [uint32(kind)]],
    [AUTHOR, [hexToBytes(pubkey)]],
    [RELAY, relays.map(utf8ToBytes)],
    [SPECIAL, [utf8ToBytes(identifier)]],
  ]);
}

/** The key in 64 hex digits of any case, an npub or an nprofile. */
export function toHexPubkey(text: string): Pubkey | undefined {
  const trimmed = text.trim();
  if (/^[0-9a-f]{64}$/i.test(trimmed)) return parsePubkey(trimmed.toLowerCase());
  const id = parseNostrId(trimmed);
  return id?.kind === 'profile' ? id.pubkey : undefined;
}

/** The 32 bytes of an nsec. */
export function parseNsec(text: string): Uint8Array | undefined {
  const { prefix, words } = readBech32(text) ?? {};
  const bytes = prefix === 'nsec' && words && wordsToBytes(words);
  return bytes && bytes.length === 32 ? bytes : undefined;
}

// What a field holds: an identifier or id, a relay, an author, a kind.
const [SPECIAL, RELAY, AUTHOR, KIND] = [0, 1, 2, 3] as const;
const MAX_FIELD_BYTES = 255;
const MAX_LENGTH = 5_000;

/** Identifiers and relays of any length arrive here, and NIP-19 has room for 255 bytes each. */
function writeFields(
  prefix: string,
  fields: readonly (readonly [type: number, values: readonly Uint8Array[]])[],
): string | undefined {
  const values = fields.flatMap(([type, all]) => all.map((value) => ({ type, value })));
  if (values.some(({ value }) => value.length > MAX_FIELD_BYTES)) return undefined;
  const bytes = concatBytes(...values.flatMap(({ type, value }) => [Uint8Array.of(type, value.length), value]));
  const text = writeBech32(prefix, bytes);
  return text.length <= MAX_LENGTH ? text : undefined;
}

function uint32(value: number): Uint8Array {
  const bytes = new Uint8Array(4);
  new DataView(bytes.buffer).setUint32(0, value);
  return bytes;
}
