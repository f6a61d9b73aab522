// Determines which relays the pool queries and publishes to, from the account's settings.
import {
  accountReadRelays,
  accountUserWriteRelays,
  broadcastRelaysOf,
  type RelaySettings,
} from '../config/account-relays.ts';
import type { AppConfig } from '../config/app-config.ts';
import { normalizeRelayList } from '../config/relay-url.ts';
import type { NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';

export interface RelaySets {
  readonly poolReadRelays: readonly RelayUrl[];
  /** Without the servers of the account's relay groups, which have hardly any other events. */
  readonly preferredReadRelays: readonly RelayUrl[];
  readonly poolWriteRelays: readonly RelayUrl[];
  readonly poolSearchRelays: readonly RelayUrl[];
}

const GROUP_LIST_KIND = 10_009;

/** `groupServers` come from the device's copy of the account's group list. */
export function planRelaySets(
  config: RelaySettings & Pick<AppConfig, 'searchRelays'>,
  pubkey?: string,
  groupServers: readonly string[] = [],
): RelaySets {
  const appRelays = config.useAppRelays ? config.appRelays : [];
  const readRelays = accountReadRelays(config, pubkey);
  const writeRelays = accountUserWriteRelays(config, pubkey);
  return {
    poolReadRelays: normalizeRelayList([...appRelays, ...groupServers, ...readRelays, ...writeRelays]),
    preferredReadRelays: normalizeRelayList([...appRelays, ...readRelays, ...writeRelays]),
    poolWriteRelays: normalizeRelayList([...appRelays, ...groupServers, ...writeRelays, ...broadcastRelaysOf(config)]),
    poolSearchRelays: normalizeRelayList(config.searchRelays),
  };
}

/** The relays for a request that names none. */
export function requestRelays(sets: RelaySets, filters: readonly NostrFilter[]): readonly RelayUrl[] {
  if (filters.some((filter) => 'search' in filter)) {
    return sets.poolSearchRelays.length > 0 ? sets.poolSearchRelays : sets.poolReadRelays;
  }
  return groupListRequestRelays(filters, sets.preferredReadRelays, sets.poolReadRelays);
}

/**
 * The account's group list may be stored only on the servers that it names, so requests that could match it go to all
 * relays.
 */
function groupListRequestRelays<Relays extends readonly string[]>(
  filters: readonly NostrFilter[],
  narrowed: Relays,
  full: Relays,
): Relays {
  const mayMatchGroupList = filters.some(({ kinds }) => !kinds || kinds.includes(GROUP_LIST_KIND));
  return narrowed.length === 0 || mayMatchGroupList ? full : narrowed;
}
