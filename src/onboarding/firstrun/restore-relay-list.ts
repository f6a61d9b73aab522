// Somebody who has been elsewhere may keep settings and communities on relays that this program does not ask by itself.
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
/** For the others, once one relay has answered. */
const GRACE_MS = 1_500;

type Settings = Pick<AppContextValue, 'getConfig' | 'updateConfig'>;

/** Takes up the relays that the account names for all its programs, and resolves to them. */
export async function restoreRelayList(
  pool: ReadingPool,
  { getConfig, updateConfig }: Settings,
  pubkey: Pubkey,
): Promise<readonly RelayListEntry[]> {
  if (isSignupProfilePending(pubkey)) return []; // It is being made here.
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
    // Whoever has chosen on another device to do without them does so here too.
    if (isFirst) new ConfigDoc('metadata', pubkey, updateConfig).assume({ useUserRelays: true });
  };
  // Relays that are asked anyway bring nothing new, and whoever reads them would begin again.
  const asked = normalizeRelayList(known);
  if (found.relays.every(({ url }) => asked.includes(url))) onBootSettled(adopt);
  else adopt();
  return found.relays;
}
