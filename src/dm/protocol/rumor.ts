// The innermost layer of a private message. It is never signed, so its author can deny it.
import { getEventHash } from 'nostr-tools/pure';
import { nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { type EventId, isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { joinPeerKey } from '../conversation-key.ts';
import type { Dm17RumorRow, DmConversationKey } from '../types.ts';

interface RumorInput extends Omit<Rumor, 'id' | 'created_at'> {
  /** Now when absent. */
  readonly createdAt?: number;
}

export function buildDmRumor({ kind, content, tags, createdAt = nowSeconds(), pubkey }: RumorInput): Rumor {
  // The members stand in the order in which they are written into a seal.
  const rumor = { kind, content, tags, created_at: createdAt, pubkey };
  return { ...rumor, id: getEventHash(rumor) };
}

/**
 * The participants of the conversation that a rumor belongs to, in ascending order. Nothing when it belongs to none of
 * this account's.
 */
export function dm17PeersOf(
  { pubkey, tags }: Pick<Rumor, 'pubkey' | 'tags'>,
  self: string,
): readonly Pubkey[] | undefined {
  const named = tags.flatMap(([name, value]) => (name === 'p' && isHex64(value) ? [value] : []));
  if (pubkey === self ? named.length === 0 : !isHex64(pubkey)) return undefined;
  const others = new Set([...named, pubkey].filter((peer) => peer !== self));
  // Whoever names only themselves writes a note.
  return (others.size > 0 ? [...others].toSorted() : [self]) as Pubkey[];
}

export function dmPeerKeyOf(rumor: Pick<Rumor, 'pubkey' | 'tags'>, self: string): DmConversationKey | undefined {
  const peers = dm17PeersOf(rumor, self);
  return peers && joinPeerKey(peers);
}

/** Nothing for a rumor that belongs to no conversation of the account. */
export function dm17RowOf(rumor: Rumor, self: string): Dm17RumorRow | undefined {
  const { id, pubkey, kind, content, tags, created_at } = rumor;
  const peers = dm17PeersOf(rumor, self);
  return (
    peers && { rumorId: id as EventId, author: pubkey as Pubkey, kind, content, tags, createdAt: created_at, peers }
  );
}

export const dm17RumorOf = ({ rumorId, author, kind, content, tags, createdAt }: Dm17RumorRow): Rumor => ({
  kind,
  content,
  tags,
  created_at: createdAt,
  pubkey: author,
  id: rumorId,
});

/** How far the clocks of others may be ahead. */
export const MAX_AHEAD_SECS = 3_600;

/** Whether a date says nothing about when its message came. */
export const isFarAhead = (dateSecs: number, nowSecs = nowSeconds()): boolean => dateSecs > nowSecs + MAX_AHEAD_SECS;

/** More is no way of a message that was sent when it was written. */
const USUAL_DELAY_SECS = 2;
/** Messages that leave in one moment are dated a second apart. */
const USUAL_LEAD_SECS = 4;

/**
 * The only time to order by: where its author dates a message, but never long before it came, nor long after, as an answer
 * to it would stand above it for good. What one person writes in a row stays in that order, however it comes.
 */
export const arrivalTimeOf = ({ arrivedAt, createdAt }: Pick<Dm17RumorRow, 'arrivedAt' | 'createdAt'>): number =>
  arrivedAt === undefined
    ? createdAt
    : Math.min(Math.max(createdAt, arrivedAt - USUAL_DELAY_SECS), arrivedAt + USUAL_LEAD_SECS);

/** Of messages that are dated alike, which one comes after which. */
export const placeInSecond = ({ tags }: Pick<Rumor, 'tags'>): number | undefined => {
  const place = tags.find(([name]) => name === 'ms')?.[1];
  return place && /^\d{1,3}$/.test(place) ? Number(place) : undefined;
};

/** What came in one moment stands as it was written. */
const byTime = (a: Dm17RumorRow, b: Dm17RumorRow): number =>
  arrivalTimeOf(a) - arrivalTimeOf(b) || a.createdAt - b.createdAt || (placeInSecond(a) ?? 0) - (placeInSecond(b) ?? 0);

/** Oldest first, the same on every device. */
export const byArrival = (a: Dm17RumorRow, b: Dm17RumorRow): number =>
  byTime(a, b) || (a.rumorId < b.rumorId ? -1 : a.rumorId > b.rumorId ? 1 : 0);

/** Whether `a` stands for its conversation rather than `b`. Of one second it is the lower id, which the store gives first. */
export function isLatest(a: Dm17RumorRow, b: Dm17RumorRow): boolean {
  const order = byTime(a, b);
  return order === 0 ? a.rumorId < b.rumorId : order > 0;
}
