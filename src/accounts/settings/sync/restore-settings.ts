import { selfStateRelays } from '#src/core/config/account-relays.ts';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { AppContextValue } from '#src/core/config/app-context.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { queryAccountRelays } from '../../lists/own/query-account-relays.ts';
import { openSettingsDocEditions, settingsDocFilters } from '../documents/read-settings-doc.ts';
import { readSettingsRoot } from '../keys/read-settings-root.ts';
import { settingsRootFilter } from '../keys/settings-root.ts';
import { ConfigDoc } from './config-doc.ts';

const TIMEOUT_MS = 8_000;

/** The theme, and the topics that stand in the channel column. */
const SEEN_AT_ONCE = ['metadata', 'rail'] as const;

/**
 * Takes over what everybody sees at once, on a device that is new to the account. What keeps settings the same
 * begins only when the page has everything, and would repaint a page that somebody is reading.
 */
export async function restoreSettings(
  pool: ReadingPool,
  { getConfig, updateConfig }: Pick<AppContextValue, 'getConfig' | 'updateConfig'>,
  { pubkey, signer }: SignedInUser,
): Promise<void> {
  if (!signer.nip44 || !getConfig().automaticSettingsSync) return;
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const isStillHere = () => getActivePubkey() === pubkey;
  // Nothing is stored: the service would take it for something that everybody here knows.
  const fetch = async (filters: readonly NostrFilter[]) =>
    (await queryAccountRelays(pool, selfStateRelays(getConfig(), pubkey), filters, signal)).events;
  const openKeys = (events: readonly NostrEvent[]) =>
    readSettingsRoot({ query: async () => [...events] }, signer, pubkey);

  const isKnownHere = (await openKeys([])).keyring !== undefined;
  if (isKnownHere) return;
  const roots = await fetch([settingsRootFilter(pubkey)]);
  if (roots.length === 0 || !isStillHere()) return;
  const context = { store: await getEventStore(), signer, pubkey, keys: await openKeys(roots) };
  if (!context.keys.keyring) return;
  const found = await fetch(SEEN_AT_ONCE.flatMap((name) => settingsDocFilters(context, name)));
  for (const name of SEEN_AT_ONCE) {
    const versions = await openSettingsDocEditions(context, name, found);
    if (!isStillHere()) return;
    // An account that uses only relays of its own would have none until those are found.
    const hasNoRelays = versions?.[0]?.doc.useAppRelays === false && getConfig().relayMetadata.pubkey !== pubkey;
    if (versions && !hasNoRelays) new ConfigDoc(name, pubkey, updateConfig).takeIn(versions);
  }
}
