import { selfStateRelays } from '#src/core/config/account-relays.ts';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { AppContextValue } from '#src/core/config/app-context.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { queryAccountRelays } from '../../lists/own/query-account-relays.ts';
import { openSettingsDocEditions, settingsDocFilters } from '../documents/read-settings-doc.ts';
import { readSettingsRoot } from '../keys/read-settings-root.ts';
import type { SettingsKeys } from '../keys/settings-keyring.ts';
import { settingsRootFilter } from '../keys/settings-root.ts';
import { ConfigDoc } from './config-doc.ts';

const TIMEOUT_MS = 8_000;

/** The theme, and the topics in the channel column. */
const SEEN_AT_ONCE = ['metadata', 'rail'] as const;

type Settings = Pick<AppContextValue, 'getConfig' | 'updateConfig'>;

/**
 * Adopts the settings that are immediately visible, on a device that is new to the account. The settings sync only
 * starts when the page has loaded completely, and would change the look of a page that the user is already reading.
 * Some accounts store all this on their own relays, which are queried as soon as `relayList` has loaded them.
 */
export async function restoreSettings(
  pool: ReadingPool,
  settings: Settings,
  user: SignedInUser,
  relayList?: Promise<unknown>,
): Promise<void> {
  const { getConfig } = settings;
  if (!user.signer.nip44 || !getConfig().automaticSettingsSync) return;
  const isKnownHere = (await openKeys(user, [])).keyring !== undefined;
  if (isKnownHere) return;
  const asked = selfStateRelays(getConfig(), user.pubkey);
  if (await takeOver(pool, settings, user, asked)) return;
  await relayList;
  const others = selfStateRelays(getConfig(), user.pubkey).filter((url) => !asked.includes(url));
  if (others.length > 0) await takeOver(pool, settings, user, others);
}

/** Resolves to whether the theme was found on these relays. */
async function takeOver(
  pool: ReadingPool,
  { getConfig, updateConfig }: Settings,
  user: SignedInUser,
  relays: readonly RelayUrl[],
): Promise<boolean> {
  const { pubkey, signer } = user;
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const isStillHere = () => getActivePubkey() === pubkey;
  // Not cached: the settings sync would consider stored events as already known.
  const fetch = async (filters: readonly NostrFilter[]) =>
    (await queryAccountRelays(pool, relays, filters, signal, { cache: false })).events;

  const roots = await fetch([settingsRootFilter(pubkey)]);
  if (!isStillHere()) return false;
  const context = { store: await getEventStore(), signer, pubkey, keys: await openKeys(user, roots) };
  if (!context.keys.keyring) return false;
  const found = await fetch(SEEN_AT_ONCE.flatMap((name) => settingsDocFilters(context, name)));
  let hasTheme = false;
  for (const name of SEEN_AT_ONCE) {
    const versions = await openSettingsDocEditions(context, name, found);
    if (!isStillHere()) return false;
    // An account that uses only its own relays would have none until its relay list is found.
    const hasNoRelays = versions?.[0]?.doc.useAppRelays === false && getConfig().relayMetadata.pubkey !== pubkey;
    if (!versions?.length || hasNoRelays) continue;
    await new ConfigDoc(name, pubkey, updateConfig).takeIn(versions);
    hasTheme ||= name === 'metadata';
  }
  return hasTheme;
}

const openKeys = ({ pubkey, signer }: SignedInUser, events: readonly NostrEvent[]): Promise<SettingsKeys> =>
  readSettingsRoot({ query: async () => [...events] }, signer, pubkey);
