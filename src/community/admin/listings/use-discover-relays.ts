import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';

/** The relays used by Discover: those of the app and all in the account's relay list. */
export function useDiscoverRelays(): readonly RelayUrl[] {
  const { user } = useCurrentUser();
  const { appRelays, relayMetadata } = useSettings(['appRelays', 'relayMetadata']);
  const { pubkey: owner, relays } = relayMetadata;
  const isOwn = user !== undefined && (!owner || owner === user.pubkey);
  return normalizeRelayList([...appRelays, ...(isOwn ? relays.map(({ url }) => url) : [])]);
}
