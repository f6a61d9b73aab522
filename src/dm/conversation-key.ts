// A conversation has several names: its key, a room key for read positions (`dmReadKey`), a search term in the device's
// store, and the address of its page. These functions convert between them and the key.
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { toHexPubkey } from '#src/core/nostr/nip19.ts';
import type { DmConversationKey } from './types.ts';

const MAX_PARTICIPANTS = 32;

/** `peers` must be in ascending order. */
export const joinPeerKey = (peers: readonly string[]): DmConversationKey => peers.join(',') as DmConversationKey;

export const splitPeerKey = (key: DmConversationKey): Pubkey[] => key.split(',').filter(Boolean) as Pubkey[];

/** The recipients of a message besides the account's other devices. Empty for a note to self. */
export const recipientsOf = (key: DmConversationKey, self: Pubkey): Pubkey[] =>
  splitPeerKey(key).filter((peer) => peer !== self);

/** All participants including `self`, for shared links: whoever opens one is a different user. */
export const participantsOf = (key: DmConversationKey, self: Pubkey): string =>
  joinPeerKey([...new Set([...splitPeerKey(key), self])].toSorted());

export const isNoteToSelf = (key: DmConversationKey, self: string | undefined): boolean => key === (self as string);

/** For keys written by other devices or older builds. */
export function parseConversationKey(text: unknown): DmConversationKey | undefined {
  if (typeof text !== 'string') return undefined;
  const peers = text.split(',');
  const isInOrder = peers.every((peer, at) => isHex64(peer) && (at === 0 || peer > peers[at - 1]!));
  return isInOrder && peers.length <= MAX_PARTICIPANTS ? (text as DmConversationKey) : undefined;
}

/**
 * Reads the key from a page address, with an npub, nprofile or hex key for each participant, in any order. Addresses
 * shared by others also contain the reader, whom a key only contains in a note to self.
 */
export function decodeConversationRoute(text: string, self?: Pubkey): DmConversationKey | undefined {
  const peers = text.split(',').filter(Boolean).map(toHexPubkey);
  if (peers.length === 0 || peers.includes(undefined)) return undefined;
  const key = joinPeerKey([...new Set(peers as Pubkey[])].toSorted());
  return (self && joinPeerKey(recipientsOf(key, self))) || key;
}

/** The search term for a conversation's rows in the device's store. */
export const conversationTermValue = (peers: readonly string[]): string => peers.toSorted().join('');
