import type { NostrEvent } from './contracts/events.ts';

/** A user's recommendation of a community that is listed on Discover. */
export interface DiscoverBoost {
  readonly pubkey: string;
  /** This user's newest recommendation. */
  readonly event: NostrEvent;
}

/** Boosters needed for each level. */
export const BOOST_LEVEL_THRESHOLDS = [2, 7, 14] as const;

export interface BoostLevel {
  readonly level: number;
  /** Boosters needed for the next level; undefined at the top. */
  readonly next?: number | undefined;
}

export function boostLevel(boosters: number): BoostLevel {
  const level = BOOST_LEVEL_THRESHOLDS.filter((threshold) => boosters >= threshold).length;
  return { level, next: BOOST_LEVEL_THRESHOLDS[level] };
}
