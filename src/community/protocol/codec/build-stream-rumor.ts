import { getEventHash } from 'nostr-tools/pure';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { StreamRumor } from '../types.ts';
import { StreamError } from './stream-error.ts';

export type StreamRumorInput = {
  readonly kind: number;
  readonly content: string;
  readonly tags?: readonly (readonly string[])[];
  readonly pubkey: Pubkey;
} & (
  | { /** Send time in milliseconds. */ readonly ms: number }
  | { /** Dates the rumor in whole seconds, without an "ms" tag. */ readonly createdAtSecs: number }
);

export function buildStreamRumor({ kind, content, tags = [], pubkey, ...date }: StreamRumorInput): StreamRumor {
  const ms = 'ms' in date ? date.ms : undefined;
  if (ms !== undefined && !(Number.isFinite(ms) && ms >= 0)) {
    throw new StreamError('bad-ms', `send time must be a non-negative epoch-ms, got ${ms}`);
  }
  const ownTags = tags.map((tag) => [...tag]);
  if (ms !== undefined) ownTags.push(['ms', String(Math.floor(ms) % 1000)]);
  const created_at = 'ms' in date ? Math.floor(date.ms / 1000) : date.createdAtSecs;
  return rumorWithId({ kind, content, tags: ownTags, created_at, pubkey });
}

/** Property order matters: it is the order in which the rumor is serialised into a seal. */
export const rumorWithId = (rumor: Omit<StreamRumor, 'id'>): StreamRumor => ({
  ...rumor,
  id: getEventHash(rumor) as EventId,
});
