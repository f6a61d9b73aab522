import type { Verdict } from './opened-wraps.ts';
import type { WrapSource } from './read-wrap.ts';

export interface OpeningJob {
  readonly id: number;
  readonly source: WrapSource;
  /** The wraps as JSON, because browsers copy a text to a worker much faster than objects. */
  readonly wraps: string;
}

export interface OpeningAnswer {
  readonly id: number;
  /** One per wrap, in order. */
  readonly results: readonly (Verdict | undefined)[];
}
