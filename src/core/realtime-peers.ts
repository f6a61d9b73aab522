// Peers of a real-time session must find each other first, so each one announces its address in the conversation.
import type { Pubkey } from './contracts/ids.ts';
import { isRealtimeTopicId } from './realtime-topic.ts';
import { parseJsonObject } from './shapes.ts';

export interface PeerAdvert {
  readonly topic: string;
  /** The encoded address of the peer's node. Missing if the peer has left. */
  readonly address?: string | undefined;
}

export interface SentPeerAdvert {
  readonly author: Pubkey;
  readonly advert: PeerAdvert;
  readonly ms: number;
}

const MAX_ADDRESS_CHARS = 2_048;
/** How far ahead the clocks of other users may be. */
const MAX_AHEAD_MS = 3_600_000;

export const isPeerAddress = (address: unknown): address is string =>
  typeof address === 'string' && address !== '' && address.length <= MAX_ADDRESS_CHARS;

/** The format in channels. */
export const encodePeerAdvert = ({ address, topic }: PeerAdvert): string =>
  JSON.stringify(address === undefined ? { op: 'left', topic } : { op: 'ad', topic, addr: address });

export function parsePeerAdvert(text: string): PeerAdvert | undefined {
  const { addr, op, topic } = parseJsonObject(text) ?? {};
  if (typeof topic !== 'string' || !isRealtimeTopicId(topic)) return undefined;
  if (op === 'left') return { topic };
  return op === 'ad' && isPeerAddress(addr) ? { topic, address: addr } : undefined;
}

/**
 * The addresses of a topic's other peers, newest announcement first. A peer that joined and left at the same time has
 * left.
 */
export function activeRealtimePeers(
  adverts: readonly SentPeerAdvert[],
  topic: string,
  self: string | undefined,
  nowMs: number,
): readonly string[] {
  const latest = new Map<Pubkey, SentPeerAdvert>();
  for (const sent of adverts) {
    const { advert, author, ms } = sent;
    if (advert.topic !== topic || author === self || ms > nowMs + MAX_AHEAD_MS) continue;
    const known = latest.get(author);
    if (!known || ms > known.ms || (ms === known.ms && advert.address === undefined)) latest.set(author, sent);
  }
  return [...latest.values()].toSorted((a, b) => b.ms - a.ms).flatMap(({ advert }) => advert.address ?? []);
}
