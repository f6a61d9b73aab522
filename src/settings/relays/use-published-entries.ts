import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { useSetting } from '#src/core/config/use-setting.ts';

type Entries = AppConfig['relayMetadata']['relays'];
const NONE: Entries = [];

/** The signed-in account's published relay list, as known on this device. */
export function usePublishedEntries(): Entries {
  const { pubkey, relays } = useSetting('relayMetadata');
  const account = useCurrentUser().user?.pubkey;
  return !pubkey || pubkey === account ? relays : NONE;
}
