// Users of other apps may have settings and communities on relays that this app doesn't ask by default.
import { accountWriteRelays } from '#src/core/config/account-relays.ts';
import type { AppContextValue } from '#src/core/config/app-context.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { PROFILE_LOOKUP_RELAYS } from '#src/core/config/relays.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { discoverRelayList, type RelayListEntry } from '#src/core/relay/relay-list.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { onBootSettled } from '#src/core/sync/boot-settled.ts';
import { ConfigDoc } from '#src/accounts/settings/sync/config-doc.ts';
import { withRelayList } from '#src/accounts/settings/relay-list-in-config.ts';
import { isSignupProfilePending } from '#src/shell/routes/signup-profile-pending.ts';

const TIMEOUT_MS = 8_000;
/** How long to wait for the other relays after the first answer. */
const GRACE_MS = 1_500;

type Settings = Pick<AppContextValue, 'getConfig' | 'updateConfig'>;

/** Adds the relays of the account's relay list to the settings, and resolves to them. */
export async function restoreRelayList(
  pool: ReadingPool,
  { getConfig, updateConfig }: Settings,
  pubkey: Pubkey,
): Promise<readonly RelayListEntry[]> {
  if (isSignupProfilePending(pubkey)) return []; // Still being created.
  const config = getConfig();
  const { pubkey: owner, updatedAt } = config.relayMetadata;
  const isFirst = owner !== pubkey || updatedAt === 0;
  const known = [...accountWriteRelays(config, pubkey), ...config.appRelays];
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const found = await discoverRelayList(pool, pubkey, [...known, ...PROFILE_LOOKUP_RELAYS], signal, {
    graceMs: GRACE_MS,
  });
  if (!found) return [];
  const adopt = () => {
    updateConfig((current) => withRelayList(current, found));
    // Only an assumption: if the user has turned them off on another device, that applies here too.
    if (isFirst) new ConfigDoc('metadata', pubkey, updateConfig).assume({ useUserRelays: true });
  };
  // If all of them are asked anyway, this can wait: changing the relays makes all readers start again.
  const asked = normalizeRelayList(known);
  if (found.relays.every(({ url }) => asked.includes(url))) onBootSettled(adopt);
  else adopt();
  return found.relays;
}
