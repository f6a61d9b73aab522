// The tags of events in a conversation, in the order that other apps use too.
import type { AppUpdateInfo } from '../types.ts';

type Peers = readonly string[];

interface Lifetime {
  /** When the event expires, in unix seconds (NIP-40). */
  readonly expiresAt?: number | undefined;
}

export const dm17PeerTags = (peers: Peers): string[][] => peers.map((peer) => ['p', peer]);

export const withExpiration = (tags: readonly string[][], expiresAt?: number): string[][] =>
  expiresAt === undefined ? [...tags] : [...tags, ['expiration', String(Math.floor(expiresAt))]];

export const dm17MessageTags = (
  peers: Peers,
  { extraTags = [], expiresAt }: Lifetime & { readonly extraTags?: readonly string[][] } = {},
): string[][] => withExpiration([...dm17PeerTags(peers), ...extraTags], expiresAt);

export const dm17ReactionTags = (
  peers: Peers,
  targetId: string,
  targetKind: number,
  { emojiTags = [], expiresAt }: Lifetime & { readonly emojiTags?: readonly string[][] } = {},
): string[][] => withExpiration([...dm17DeletionTags(peers, targetId, targetKind), ...emojiTags], expiresAt);

export const dm17DeletionTags = (peers: Peers, targetId: string, targetKind: number): string[][] => [
  ...dm17PeerTags(peers),
  ['e', targetId],
  ['k', String(targetKind)],
];

/** `seconds` is 0 for messages that don't expire. */
export const dm17TimerTags = (peers: Peers, seconds: number): string[][] => [
  ...dm17PeerTags(peers),
  ['timer', String(Math.max(0, Math.floor(seconds)))],
];

export function dm17ExternalContentTags(
  peers: Peers,
  instanceTopic: string,
  { info, document, summary, expiresAt }: AppUpdateInfo & Lifetime = {},
): string[][] {
  const details = Object.entries({ info, document, summary }).flatMap(([name, text]) => (text ? [[name, text]] : []));
  return withExpiration([...dm17PeerTags(peers), ['i', instanceTopic], ...details], expiresAt);
}
