import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { eventNaddr } from './naddr-link.ts';

/** The name of an event, with relays that have it. Nothing for events that have none. */
export function useEventNaddr(): (event: Rumor) => string | undefined {
  const relays = normalizeRelayList(useSetting('appRelays'));
  return (event) => eventNaddr(event, relays);
}
