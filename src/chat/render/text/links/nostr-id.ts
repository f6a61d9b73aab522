import { decode } from 'nostr-tools/nip19';
import { parseEventId, parsePubkey, type EventId, type Pubkey } from '#src/core/contracts/ids.ts';
import type { AddressCoordinate } from '#src/core/nostr/nip19.ts';

export type NostrId =
  | { readonly kind: 'profile'; readonly pubkey: Pubkey }
  | {
      readonly kind: 'event';
      readonly eventId: EventId;
      readonly relays?: readonly string[];
      readonly author?: Pubkey;
    }
  | { readonly kind: 'addr'; readonly addr: AddressCoordinate; readonly relays: readonly string[] };

/** What is too short for an id needs no decoder, whose errors are slow. */
const POSSIBLE_ID = /^(?:(?:npub|note)1.{58}|(?:nprofile|nevent|naddr)1.{58,})$/i;

/** Reads what people share of a profile or an event (NIP-19). */
export function parseNostrId(text: string): NostrId | undefined {
  const entity = POSSIBLE_ID.test(text) ? decodeOrNothing(text) : undefined;
  switch (entity?.type) {
    case 'npub':
      return profile(entity.data);
    case 'nprofile':
      return profile(entity.data.pubkey);
    case 'note':
      return event(entity.data);
    case 'nevent':
      return event(entity.data.id, entity.data.relays, entity.data.author);
    case 'naddr': {
      const { kind, pubkey, identifier, relays = [] } = entity.data;
      return { kind: 'addr', addr: { kind, pubkey, identifier }, relays };
    }
    case 'nsec':
    case undefined:
      return undefined;
  }
}

function profile(text: string): NostrId | undefined {
  const pubkey = parsePubkey(text);
  return pubkey && { kind: 'profile', pubkey };
}

function event(id: string, relays?: readonly string[], author?: string): NostrId | undefined {
  const eventId = parseEventId(id);
  return eventId && { kind: 'event', eventId, relays, author: parsePubkey(author) };
}

function decodeOrNothing(text: string): ReturnType<typeof decode> | undefined {
  try {
    return decode(text);
  } catch {
    return undefined;
  }
}
