// What this page has recorded so far. Its own statistics include it before it is published.
import { useSyncExternalStore } from 'react';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { Listeners } from '#src/core/listeners.ts';
import type { SampledHour } from './pulse-sampler.ts';

export interface PulseLiveSnapshot {
  readonly account: Pubkey;
  readonly community: CommunityId;
  readonly session: string;
  readonly rooms: readonly ChannelId[];
  readonly hours: readonly SampledHour[];
}

const listeners = new Listeners();
let snapshot: PulseLiveSnapshot | undefined;

export function setPulseSnapshot(next: PulseLiveSnapshot | undefined): void {
  snapshot = next;
  listeners.notify();
}

export function usePulseLiveSnapshot(
  account: Pubkey | undefined,
  community: CommunityId | undefined,
): PulseLiveSnapshot | undefined {
  return useSyncExternalStore(
    (onChange) => listeners.subscribe(onChange),
    () => (snapshot?.account === account && snapshot?.community === community ? snapshot : undefined),
  );
}
