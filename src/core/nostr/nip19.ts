// Parses and encodes ids and addresses from outside. Nothing here throws: invalid input gives `undefined`.
import { concatBytes, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { isHex64, parsePubkey, type Pubkey } from '../contracts/ids.ts';
import { readBech32, wordsToBytes, writeBech32 } from './bech32.ts';
import { parseNostrId } from './nostr-id.ts';

/** An event id or public key in the hex form used in events. */
export const isNostrId: (value: unknown) => value is string = isHex64;

/** The target of an "a" tag or an naddr: the newest edition of an addressable event. */
export interface AddressCoordinate {
  readonly kind: number;
  readonly pubkey: string;
  readonly identifier: string;
}

/** Parses "kind:pubkey:identifier". The kind can be any number, so compare it with a known one before relying on it. */
export function parseAddressCoordinate(text: string | null | undefined): AddressCoordinate | undefined {
  const [kindText, pubkey, ...identifier] = (text ?? '').split(':');
  const kind = Number(kindText);
  if (identifier.length === 0 || !Number.isFinite(kind) || !isNostrId(pubkey)) return undefined;
  return { kind, pubkey, identifier: identifier.join(':') };
}

export const safeNpubEncode = (pubkey: string): string | undefined =>
  isNostrId(pubkey) ? writeBech32('npub', hexToBytes(pubkey)) : undefined;

/** A shortened npub, long enough to recognise an account. */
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

/** An invalid author is left out. */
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

/** Accepts 64 hex digits of any case, an npub or an nprofile. */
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

// The TLV types of NIP-19: identifier or id, relay, author, kind.
const [SPECIAL, RELAY, AUTHOR, KIND] = [0, 1, 2, 3] as const;
const MAX_FIELD_BYTES = 255;
const MAX_LENGTH = 5_000;

/** Identifiers and relays can have any length, but a field of NIP-19 has at most 255 bytes. */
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
