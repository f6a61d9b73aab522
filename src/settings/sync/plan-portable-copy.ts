// Determines which parts of an account's setup each relay lacks.
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { newestEditions } from '#src/core/relay/newest-editions.ts';
import { allKeyrings, type SettingsKeys } from '#src/accounts/settings/keys/settings-keyring.ts';
import { COMMUNITY_LIST_FRAGMENT_KIND } from '#src/community/sync/list/list-access.ts';

/**
 * The current version of each list and document; of two copies, the first. Leaves out the fragments of the community
 * list, because they only make sense together: an entry that a new fragment no longer has may still be missing in the
 * others.
 */
export function newestRecords<Event extends Rumor>(
  copies: readonly Event[],
  pubkey: string,
  keys: SettingsKeys,
): Event[] {
  const authors = new Set([pubkey, ...allKeyrings(keys).flatMap(({ byPubkey }) => [...byPubkey.keys()])]);
  return newestEditions(
    copies.filter((event) => authors.has(event.pubkey) && event.kind !== COMMUNITY_LIST_FRAGMENT_KIND),
  );
}

export interface MissingRecord {
  readonly event: NostrEvent;
  readonly relays: readonly RelayUrl[];
}

/** A relay that isn't in `held` hasn't answered, and gets everything. */
export function planPortableCopy(
  records: readonly NostrEvent[],
  held: ReadonlyMap<RelayUrl, readonly Pick<NostrEvent, 'id'>[]>,
  targets: readonly RelayUrl[],
): MissingRecord[] {
  const idsOn = new Map(targets.map((url) => [url, new Set(held.get(url)?.map(({ id }) => id))]));
  return records.flatMap((event) => {
    const relays = targets.filter((url) => !idsOn.get(url)?.has(event.id));
    return relays.length > 0 ? [{ event, relays }] : [];
  });
}
