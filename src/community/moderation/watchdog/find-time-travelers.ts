import type { Pubkey } from '#src/core/contracts/ids.ts';

export interface TimeTraveler {
  readonly author: Pubkey;
  /** How far the latest of their messages is ahead of relay time, in milliseconds. */
  readonly aheadMs: number;
  readonly count: number;
  /** The beginning of that message. */
  readonly sample: string;
}

interface DatedPost {
  readonly author: Pubkey;
  readonly ms: number;
  readonly content: string;
}

const AHEAD_MS = 60_000;
const SAMPLE_LENGTH = 80;

/** Finds authors of messages with a future date. The furthest ahead come first. */
export function findTimeTravelers(
  posts: readonly DatedPost[],
  nowMs: number,
  self: Pubkey | undefined,
): TimeTraveler[] {
  const travelers = new Map<Pubkey, TimeTraveler>();
  for (const { author, content, ms } of posts) {
    const aheadMs = ms - nowMs;
    if (aheadMs <= AHEAD_MS || author === self) continue;
    const known = travelers.get(author);
    const count = (known?.count ?? 0) + 1;
    const isFurthest = !known || aheadMs > known.aheadMs;
    travelers.set(
      author,
      isFurthest ? { author, aheadMs, count, sample: messageExcerpt(content) } : { ...known, count },
    );
  }
  return [...travelers.values()].toSorted((a, b) => b.aheadMs - a.aheadMs);
}

function messageExcerpt(content: string): string {
  const text = content.replaceAll(/\s+/g, ' ').trim();
  return text.length > SAMPLE_LENGTH ? `${text.slice(0, SAMPLE_LENGTH - 1)}…` : text;
}
