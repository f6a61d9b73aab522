import { deviceMs } from '#src/core/clock.ts';
import { RelaySubscriptionClosedError } from '#src/core/contracts/errors.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { SILENT_RELAYS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { mayHideStream } from '#src/core/relay/relay-logins.ts';
import { lendStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import type { StreamKey } from '#src/community/protocol/types.ts';
import { quorumOf } from '../control/planes/plane-status.ts';
import { waitForStreamAuth } from '../history/wait-for-stream-auth.ts';
import { type OwedRumor, placeOfOwed, type RestoreContext } from './types.ts';

/** The rumors that a relay has, identified by `placeOf`. */
export type StandingThere = ReadonlySet<string>;

/** Relays that have been silent in all checks of this time are gone, and wait for staff to replace them. */
const GONE_MS = 86_400_000;
const silentSinceMs = new KvPrefixMap<number>({ prefix: SILENT_RELAYS_PREFIX });

/**
 * The rumors that are on none of the relays. Queries one relay after another, each only for what the previous ones
 * lack, since usually the first has everything. `undefined` if too few relays answer.
 */
export async function findOnNoRelay<Owed extends OwedRumor>(
  { community, signal }: RestoreContext,
  owed: readonly Owed[],
  ask: (relay: RelayUrl, owed: readonly Owed[]) => Promise<StandingThere>,
): Promise<readonly Owed[] | undefined> {
  const { relays } = community;
  await silentSinceMs.ready();
  const silent = new Set<RelayUrl>();
  const first = Math.floor(Math.random() * relays.length);
  /** The number of relays that don't have it. */
  const lacking = new Map<Owed, number>();
  let missing = owed;
  let answers = 0;
  for (const relay of [...relays.slice(first), ...relays.slice(0, first)]) {
    if (missing.length === 0) return [];
    signal.throwIfAborted();
    const streams = streamsOf(missing);
    const giveBackKeys = lendStreamAuthKeys(streams, [relay]);
    silent.add(relay);
    try {
      if (!(await waitForStreamAuth(relay, () => streams))) continue;
      const standing = await ask(relay, missing);
      answers++;
      silent.delete(relay);
      silentSinceMs.delete(relay);
      missing = missing.filter((thing) => !standing.has(placeOfOwed(thing)));
      for (const thing of missing) {
        if (!mayHideStream(relay, thing.streamKey.pk)) lacking.set(thing, (lacking.get(thing) ?? 0) + 1);
      }
    } catch (error) {
      // Other relays may have the same events.
      if (!(error instanceof RelaySubscriptionClosedError && error.isHidden)) continue;
      // The relay is there, but may be hiding them.
      silent.delete(relay);
      silentSinceMs.delete(relay);
    } finally {
      giveBackKeys();
    }
  }
  // If no relay answers, this device may be offline.
  if (answers > 0 && !signal.aborted) {
    for (const relay of silent) if (silentSinceMs.get(relay) === undefined) silentSinceMs.set(relay, deviceMs());
  }
  const gone = [...silent].filter((relay) => deviceMs() - (silentSinceMs.get(relay) ?? Infinity) >= GONE_MS);
  const quorum = quorumOf(relays.length - gone.length);
  return answers < quorum ? undefined : missing.filter((thing) => (lacking.get(thing) ?? 0) >= quorum);
}

export const streamsOf = (owed: readonly OwedRumor[]): StreamKey[] => [
  ...new Map(owed.map(({ streamKey }) => [streamKey.pk, streamKey])).values(),
];
