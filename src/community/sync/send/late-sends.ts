// Messages that have left some time after they were written, as when there was no network. Should a key have been replaced
// in between, the members look under the new one and miss them.
import { nowSeconds } from '#src/core/clock.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { LATE_SENDS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';

const sentSecs = new KvPrefixMap<number>({ prefix: LATE_SENDS_PREFIX });

/** For a message that leaves now, and was written before. */
export const noteLateSend = (rumorId: EventId): void => sentSecs.set(rumorId, nowSeconds());

/** When they have left, by rumor id. Those from before `sinceSecs` are forgotten. */
export async function lateSendsSince(sinceSecs: number): Promise<ReadonlyMap<string, number>> {
  registerExitReset('late sends', () => sentSecs.reset());
  await sentSecs.ready();
  const sends = sentSecs.ids().map((id) => [id, sentSecs.get(id) ?? 0] as const);
  for (const [id, secs] of sends) if (secs < sinceSecs) sentSecs.delete(id);
  return new Map(sends);
}
