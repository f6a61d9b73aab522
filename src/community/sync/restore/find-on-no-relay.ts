import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { lendStreamAuthKeys, isStreamOpen } from '#src/core/relay/stream-auth.ts';
import type { StreamKey } from '#src/community/protocol/types.ts';
import { quorumOf } from '../control/planes/plane-status.ts';
import { waitForStreamAuth } from '../history/wait-for-stream-auth.ts';
import { type OwedRumor, placeOfOwed, type RestoreContext } from './types.ts';

/** The rumors that a relay has, identified by `placeOf`. */
export type StandingThere = ReadonlySet<string>;

/** Relays that have returned a stream's events without a login for that stream. */
const unlocked = new Set<RelayUrl>();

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
  const quorum = quorumOf(relays.length);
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
    try {
      if (!(await waitForStreamAuth(relay, () => streams))) continue;
      const standing = await ask(relay, missing);
      answers++;
      const shown = new Set(Array.from(standing, (place) => place.split(':')[0]!));
      if ([...shown].some((pk) => !isStreamOpen(relay, pk))) unlocked.add(relay);
      const isShown = ({ pk }: StreamKey) => shown.has(pk) || unlocked.has(relay) || isStreamOpen(relay, pk);
      missing = missing.filter((thing) => !standing.has(placeOfOwed(thing)));
      for (const thing of missing) if (isShown(thing.streamKey)) lacking.set(thing, (lacking.get(thing) ?? 0) + 1);
    } catch {
      // Other relays may have the same events.
    } finally {
      giveBackKeys();
    }
  }
  return answers < quorum ? undefined : missing.filter((thing) => (lacking.get(thing) ?? 0) >= quorum);
}

export const streamsOf = (owed: readonly OwedRumor[]): StreamKey[] => [
  ...new Map(owed.map(({ streamKey }) => [streamKey.pk, streamKey])).values(),
];
