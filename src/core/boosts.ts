import type { NostrEvent } from './contracts/events.ts';

/** That somebody recommends a community which is listed on Discover. */
export interface DiscoverBoost {
  readonly pubkey: string;
  /** The newest of theirs. */
  readonly event: NostrEvent;
}

/** How many boosters each level takes. */
export const BOOST_LEVEL_THRESHOLDS = [2, 7, 14] as const;

export interface BoostLevel {
  readonly level: number;
  /** The number of boosters with which the next level begins; none at the top. */
  readonly next?: number | undefined;
}

export function boostLevel(boosters: number): BoostLevel {
  const level = BOOST_LEVEL_THRESHOLDS.filter((threshold) => boosters >= threshold).length;
  return { level, next: BOOST_LEVEL_THRESHOLDS[level] };
}
