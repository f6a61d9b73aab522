import { useContext, useEffect } from 'react';
import { dmRelaysOf, RELAY_SETTINGS } from '../config/account-relays.ts';
import { useSettings } from '../config/use-setting.ts';
import { CurrentUserContext } from '../publish/current-user-context.ts';
import { useNostr } from '../relay/nostr-provider.tsx';
import { clockProbeRelays, setClockRelays } from '../relay/relay-clock.ts';
import { useEventStore } from '../store/use-event-store.tsx';
import { useBootSettled } from '../sync/boot-settled.ts';
import { startWire } from './start-wire.ts';

/** Keeps the device up to date while mounted, starting when the first content is on the screen. */
export function WireSync(): null {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const relaySettings = useSettings(RELAY_SETTINGS);
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const isSettled = useBootSettled();
  useEffect(
    () => (isSettled && pubkey ? startWire({ nostr, eventStore }) : undefined),
    [nostr, eventStore, pubkey, isSettled],
  );

  const clockRelays = clockProbeRelays(relaySettings.relayMetadata, dmRelaysOf(relaySettings), pubkey).join();
  useEffect(() => setClockRelays(clockRelays.split(',').filter(Boolean)), [clockRelays]);
  return null;
}
