// The innermost layer of a private message. It is never signed, so that its author can deny it.
import { getEventHash } from 'nostr-tools/pure';
import { nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { type EventId, isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import type { Dm17RumorRow } from '../types.ts';

interface RumorInput extends Omit<Rumor, 'id' | 'created_at'> {
  /** Defaults to now. */
  readonly createdAt?: number;
}

export function buildDmRumor({ kind, content, tags, createdAt = nowSeconds(), pubkey }: RumorInput): Rumor {
  // Keep the order of the members: seals contain this object as JSON.
  const rumor = { kind, content, tags, created_at: createdAt, pubkey };
  return { ...rumor, id: getEventHash(rumor) };
}

/**
 * The participants of the rumor's conversation, in ascending order. Undefined when it doesn't belong to a conversation
 * of this account.
 */
export function dm17PeersOf(
  { pubkey, tags }: Pick<Rumor, 'pubkey' | 'tags'>,
  self: string,
): readonly Pubkey[] | undefined {
  const named = tags.flatMap(([name, value]) => (name === 'p' && isHex64(value) ? [value] : []));
  if (pubkey === self ? named.length === 0 : !isHex64(pubkey)) return undefined;
  const others = new Set([...named, pubkey].filter((peer) => peer !== self));
  // A rumor that names only its author is a note to self.
  return (others.size > 0 ? [...others].toSorted() : [self]) as Pubkey[];
}

/** Undefined for a rumor that doesn't belong to a conversation of the account. */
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

/** The tolerance for other users' clocks that are ahead. */
export const MAX_AHEAD_SECS = 3_600;

/** Whether a date is too far ahead to say anything about when the message arrived. */
export const isFarAhead = (dateSecs: number, nowSecs = nowSeconds()): boolean => dateSecs > nowSecs + MAX_AHEAD_SECS;

/** A message that is sent as soon as it is written arrives within this time. */
const USUAL_DELAY_SECS = 2;
/** Messages sent in quick succession are dated a second apart, so the last ones can be ahead by this much. */
const USUAL_LEAD_SECS = 4;

/**
 * Always order messages by this time. It is the author's date, limited to a few seconds around the arrival, because
 * replies to a message with a wrong date would otherwise stay above it. Messages that one user writes in a row keep
 * their order, however they arrive.
 */
export const arrivalTimeOf = ({ arrivedAt, createdAt }: Pick<Dm17RumorRow, 'arrivedAt' | 'createdAt'>): number =>
  arrivedAt === undefined
    ? createdAt
    : Math.min(Math.max(createdAt, arrivedAt - USUAL_DELAY_SECS), arrivedAt + USUAL_LEAD_SECS);

/** The position among messages with the same date. */
export const placeInSecond = ({ tags }: Pick<Rumor, 'tags'>): number | undefined => {
  const place = tags.find(([name]) => name === 'ms')?.[1];
  return place && /^\d{1,3}$/.test(place) ? Number(place) : undefined;
};

/** Messages that arrived together are ordered as they were written. */
const byTime = (a: Dm17RumorRow, b: Dm17RumorRow): number =>
  arrivalTimeOf(a) - arrivalTimeOf(b) || a.createdAt - b.createdAt || (placeInSecond(a) ?? 0) - (placeInSecond(b) ?? 0);

/** Oldest first, in the same order on every device. */
export const byArrival = (a: Dm17RumorRow, b: Dm17RumorRow): number =>
  byTime(a, b) || (a.rumorId < b.rumorId ? -1 : a.rumorId > b.rumorId ? 1 : 0);

/**
 * Whether `a` is a later message than `b`. With equal times it is the one with the lower id, which the store returns
 * first.
 */
export function isLatest(a: Dm17RumorRow, b: Dm17RumorRow): boolean {
  const order = byTime(a, b);
  return order === 0 ? a.rumorId < b.rumorId : order > 0;
}
