// Ids and addresses from outside, read and written without ever failing: what is none gives nothing.
import { decode, naddrEncode, neventEncode, npubEncode } from 'nostr-tools/nip19';
import { isHex64, parsePubkey, type Pubkey } from '../contracts/ids.ts';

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

export function safeNpubEncode(pubkey: string): string | undefined {
  return isNostrId(pubkey) ? npubEncode(pubkey) : undefined;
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
  return orNothing(() =>
    neventEncode({ id, author: isNostrId(author) ? author : undefined, relays: [...relays], kind }),
  );
}

export function safeNaddrEncode(
  address: AddressCoordinate & { readonly relays?: readonly string[] },
): string | undefined {
  if (!isNostrId(address.pubkey)) return undefined;
  return orNothing(() => naddrEncode({ ...address, relays: [...(address.relays ?? [])] }));
}

/** The key in 64 hex digits of any case, an npub or an nprofile. */
export function toHexPubkey(text: string): Pubkey | undefined {
  const trimmed = text.trim();
  if (/^[0-9a-f]{64}$/i.test(trimmed)) return parsePubkey(trimmed.toLowerCase());
  if (!/^(npub|nprofile)1/i.test(trimmed)) return undefined;
  const entity = orNothing(() => decode(trimmed));
  if (entity?.type === 'npub') return parsePubkey(entity.data);
  return entity?.type === 'nprofile' ? parsePubkey(entity.data.pubkey) : undefined;
}

/** Identifiers and relays of any length arrive here, and NIP-19 has room for 255 bytes each. */
function orNothing<Result>(convert: () => Result): Result | undefined {
  try {
    return convert();
  } catch {
    return undefined;
  }
}
