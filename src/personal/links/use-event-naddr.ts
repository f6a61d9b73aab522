import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { eventNaddr } from './naddr-link.ts';

/** Returns an event's address with relays that have it. Undefined if the event isn't addressable. */
export function useEventNaddr(): (event: Rumor) => string | undefined {
  const relays = normalizeRelayList(useSetting('appRelays'));
  return (event) => eventNaddr(event, relays);
}
