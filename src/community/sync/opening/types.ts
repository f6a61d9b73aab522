import type { StreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import type { Verdict } from './opened-wraps.ts';
import type { WrapSource } from './read-wrap.ts';

export interface OpeningJob {
  readonly id: number;
  readonly source: WrapSource;
  readonly wraps: readonly StreamWrap[];
}

export interface OpeningAnswer {
  readonly id: number;
  /** One per wrap, in order. */
  readonly results: readonly (Verdict | undefined)[];
}
