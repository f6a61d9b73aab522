// What many write at an address can only be found by reading all that stands there.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { patientRelay } from '#src/core/relay/patient-relay.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { askForWraps, walkPlanePages } from '../control/planes/walk-plane-pages.ts';
import { findOnNoRelay, streamsOf } from './find-on-no-relay.ts';
import { placesInWraps } from './places-in-wraps.ts';
import type { OwedRumor, RestoreContext } from './types.ts';

interface AddressReading {
  /** How many wraps relays are asked for at once. */
  readonly pageWraps: number;
  /** Nothing older can have come since. */
  readonly sinceSecs?: number | undefined;
  readonly onOpened: (rows: readonly OpenedRumorRow[]) => unknown;
}

/** Clocks differ. */
const OVERLAP_SECS = 600;

/**
 * `onOpened` gets what stands there and was not seen before. Junk among the rest only makes it longer; a relay that does not
 * answer to the end says nothing.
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
