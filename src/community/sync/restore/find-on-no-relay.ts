import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { lendStreamAuthKeys, isStreamOpen } from '#src/core/relay/stream-auth.ts';
import type { StreamKey } from '#src/community/protocol/types.ts';
import { quorumOf } from '../control/planes/plane-status.ts';
import { waitForStreamAuth } from '../history/wait-for-stream-auth.ts';
import { type OwedRumor, placeOfOwed, type RestoreContext } from './types.ts';

/** The wraps that a relay has, by the place of what is in them. */
export type StandingThere = ReadonlySet<string>;

/** Relays that ask for logins, and have shown a stream without its own. */
const unlocked = new Set<RelayUrl>();

/**
 * Those that stand on none of the relays. One after another is asked, and only for what those before it lack: mostly the first
 * has it all. Nothing while too few of them answer.
 */
export async function findOnNoRelay<Owed extends OwedRumor>(
  { community, signal }: RestoreContext,
  owed: readonly Owed[],
  ask: (relay: RelayUrl, owed: readonly Owed[]) => Promise<StandingThere>,
): Promise<readonly Owed[] | undefined> {
  const { relays } = community;
  const quorum = quorumOf(relays.length);
  const first = Math.floor(Math.random() * relays.length);
  /** How many relays have said that they lack it. */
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
      // What it has, another one may have as well.
    } finally {
      giveBackKeys();
    }
  }
  return answers < quorum ? undefined : missing.filter((thing) => (lacking.get(thing) ?? 0) >= quorum);
}

export const streamsOf = (owed: readonly OwedRumor[]): StreamKey[] => [
  ...new Map(owed.map(({ streamKey }) => [streamKey.pk, streamKey])).values(),
];
