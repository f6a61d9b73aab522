// Finds missing events at addresses to which many members write. That requires reading everything there.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { patientRelay } from '#src/core/relay/patient-relay.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { askForWraps, walkPlanePages } from '../control/planes/walk-plane-pages.ts';
import { findOnNoRelay, streamsOf } from './find-on-no-relay.ts';
import { placesInWraps } from './places-in-wraps.ts';
import type { OwedRumor, RestoreContext } from './types.ts';

interface AddressReading {
  /** Page size of relay requests. */
  readonly pageWraps: number;
  /** Only read what has been added since. */
  readonly sinceSecs?: number | undefined;
  readonly onOpened: (rows: readonly OpenedRumorRow[]) => unknown;
}

/** Tolerance for differing clocks. */
const OVERLAP_SECS = 600;

/**
 * `onOpened` receives rumors that weren't seen before. Junk only makes the read longer. Relays that don't answer
 * completely are ignored.
 */
export function findMissingAtAddresses(
  context: RestoreContext,
  owed: readonly OwedRumor[],
  { onOpened, pageWraps, sinceSecs }: AddressReading,
): Promise<readonly OwedRumor[] | undefined> {
  return findOnNoRelay(context, owed, async (url, missing) => {
    const relay = patientRelay(context.pool.relay(url));
    const addresses = streamsOf(missing);
    const standing = new Set<string>();
    const since = sinceSecs === undefined ? {} : { since: sinceSecs - OVERLAP_SECS };
    const authors = addresses.map(({ pk }) => pk);
    const filter = { kinds: [STREAM_WRAP_KIND], authors, limit: pageWraps, ...since };
    const onPage = async (wraps: readonly NostrEvent[]) => {
      for (const place of await placesInWraps(wraps, addresses, onOpened)) standing.add(place);
      return true;
    };
    const firstPage = await askForWraps(relay, [filter]);
    await walkPlanePages({ relay, url, filter, firstPage, isExhaustive: true, onPage });
    return standing;
  });
}
