// Determines who counts as known: private messages of known users go to the inbox, those of others wait as requests.
import { isHex64 } from '#src/core/contracts/ids.ts';
import type { ConversationMark } from './started-conversations.ts';

export interface KnownPeerSources {
  readonly followed: readonly string[];
  readonly accepted: readonly string[];
  /** Conversation keys. */
  readonly pinned: readonly string[];
  readonly conversations: readonly ConversationMark[];
  readonly muted: ReadonlySet<string>;
}

/** All lists are sorted. */
export interface KnownPeers {
  readonly knownPeers: readonly string[];
  readonly knownConversationKeys: readonly string[];
  readonly mutedPeers: readonly string[];
}

export const NO_PEERS: KnownPeers = { knownPeers: [], knownConversationKeys: [], mutedPeers: [] };

export function findKnownPeers({ followed, accepted, pinned, conversations, muted }: KnownPeerSources): KnownPeers {
  const isWelcome = (pubkey: string) => isHex64(pubkey) && !muted.has(pubkey);
  const chosen = [...pinned, ...conversations.flatMap(({ key, mine }) => (mine ? [key] : []))];
  const peerLists = chosen.map(peersOf);
  // A group conversation doesn't make its members known individually.
  const single = peerLists.flatMap((peers) => (peers.length === 1 ? peers : []));
  return {
    knownPeers: sortedSet([...followed, ...accepted, ...single].filter(isWelcome)),
    knownConversationKeys: sortedSet(chosen.filter((_key, at) => peerLists[at]?.some(isWelcome))),
    mutedPeers: sortedSet([...muted].filter(isHex64)),
  };
}

/** Whether the condition is true for everyone in a conversation. Blocked users are ignored. */
export function isTrueOfPeers(
  peers: readonly string[],
  muted: ReadonlySet<string>,
  isTrue: (pubkey: string) => boolean,
): boolean {
  const counted = peers.filter((peer) => !muted.has(peer));
  return counted.length > 0 && counted.every(isTrue);
}

const peersOf = (conversationKey: string): string[] => conversationKey.split(',').filter(Boolean);
const sortedSet = (texts: readonly string[]): string[] => [...new Set(texts)].toSorted();
