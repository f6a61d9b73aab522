import { getEventHash } from 'nostr-tools/pure';
import { nowSeconds } from '#src/core/clock.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { StreamRumor } from '../types.ts';
import { StreamError } from './stream-error.ts';

export interface StreamRumorInput {
  readonly kind: number;
  readonly content: string;
  readonly tags?: readonly (readonly string[])[];
  readonly pubkey: Pubkey;
  /** When it is sent, to the millisecond. Without it the rumor is dated in whole seconds. */
  readonly ms?: number;
  /** Read only without `ms`; now when absent. */
  readonly createdAtSecs?: number;
}

export function buildStreamRumor({
  kind,
  content,
  tags = [],
  pubkey,
  ms,
  createdAtSecs,
}: StreamRumorInput): StreamRumor {
  if (ms !== undefined && !(Number.isFinite(ms) && ms >= 0)) {
    throw new StreamError('bad-ms', `send time must be a non-negative epoch-ms, got ${ms}`);
  }
  const ownTags = tags.map((tag) => [...tag]);
  if (ms !== undefined) ownTags.push(['ms', String(Math.floor(ms) % 1000)]);
  const created_at = ms === undefined ? (createdAtSecs ?? nowSeconds()) : Math.floor(ms / 1000);
  return rumorWithId({ kind, content, tags: ownTags, created_at, pubkey });
}

/** The members stand in the order in which they are written into a seal. */
export const rumorWithId = (rumor: Omit<StreamRumor, 'id'>): StreamRumor => ({
  ...rumor,
  id: getEventHash(rumor) as EventId,
});
