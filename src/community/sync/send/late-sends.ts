// Records messages that were sent some time after they were written, for example because the device was offline. If a
// key was replaced in between, members don't find them under the new one.
import { nowSeconds } from '#src/core/clock.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { LATE_SENDS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';

const sentSecs = new KvPrefixMap<number>({ prefix: LATE_SENDS_PREFIX });

/** Call this when a message is sent that was written earlier. */
export const noteLateSend = (rumorId: EventId): void => sentSecs.set(rumorId, nowSeconds());

/** Send times by rumor id. Deletes entries from before `sinceSecs`. */
export async function lateSendsSince(sinceSecs: number): Promise<ReadonlyMap<string, number>> {
  registerExitReset('late sends', () => sentSecs.reset());
  await sentSecs.ready();
  const sends = sentSecs.ids().map((id) => [id, sentSecs.get(id) ?? 0] as const);
  for (const [id, secs] of sends) if (secs < sinceSecs) sentSecs.delete(id);
  return new Map(sends);
}
