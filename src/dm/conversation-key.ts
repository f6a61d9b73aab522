// A conversation goes by several names: its key, a room key for read positions (`dmReadKey`), a term in the device's
// store, and the address of its page. All of them are made from the key, and read back into it, here.
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { toHexPubkey } from '#src/core/nostr/nip19.ts';
import { encodePeerList } from '#src/shell/routes/route-path.ts';
import type { DmConversationKey } from './types.ts';

const MAX_PARTICIPANTS = 32;

/** `peers` stand in ascending order. */
export const joinPeerKey = (peers: readonly string[]): DmConversationKey => peers.join(',') as DmConversationKey;

export const splitPeerKey = (key: DmConversationKey): Pubkey[] => key.split(',').filter(Boolean) as Pubkey[];

/** Whom a message goes to beside the account's other devices. Nobody for a note to self. */
export const recipientsOf = (key: DmConversationKey, self: Pubkey): Pubkey[] =>
  splitPeerKey(key).filter((peer) => peer !== self);

/** Everybody in it, as links to it name them: whoever opens one is somebody else. */
export const participantsOf = (key: DmConversationKey, self: Pubkey): string =>
  joinPeerKey([...new Set([...splitPeerKey(key), self])].toSorted());

/** The conversation that an account has with itself. */
export const isNoteToSelf = (key: DmConversationKey, self: string | undefined): boolean => key === (self as string);

/** For keys that other devices or older builds have written. */
export function parseConversationKey(text: unknown): DmConversationKey | undefined {
  if (typeof text !== 'string') return undefined;
  const peers = text.split(',');
  const isInOrder = peers.every((peer, at) => isHex64(peer) && (at === 0 || peer > peers[at - 1]!));
  return isInOrder && peers.length <= MAX_PARTICIPANTS ? (text as DmConversationKey) : undefined;
}

/** As it stands in the address of the conversation's page: one npub for each participant. */
export const encodeConversationRoute = (key: DmConversationKey): string => encodePeerList(key);

/**
 * People may be written as npub, nprofile or hex, in any order. Addresses that others have shared name the reader too,
 * who stands in a key only when alone.
 */
export function decodeConversationRoute(text: string, self?: Pubkey): DmConversationKey | undefined {
  const peers = text.split(',').filter(Boolean).map(toHexPubkey);
  if (peers.length === 0 || peers.includes(undefined)) return undefined;
  const key = joinPeerKey([...new Set(peers as Pubkey[])].toSorted());
  return (self && joinPeerKey(recipientsOf(key, self))) || key;
}

/** Finds the rows of a conversation in the device's store. */
export const conversationTermValue = (peers: readonly string[]): string => peers.toSorted().join('');
