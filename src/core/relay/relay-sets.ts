// Which relays the pool asks and which ones it publishes to, from the account's choice.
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
  /** Without the servers of the account's relay groups, which hold little else. */
  readonly preferredReadRelays: readonly RelayUrl[];
  readonly poolWriteRelays: readonly RelayUrl[];
  readonly poolSearchRelays: readonly RelayUrl[];
}

const GROUP_LIST_KIND = 10_009;

/** `groupServers` are those of the device's copy of the account's group list. */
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

/** Where a request without named relays goes. */
export function requestRelays(sets: RelaySets, filters: readonly NostrFilter[]): readonly RelayUrl[] {
  if (filters.some((filter) => 'search' in filter)) {
    return sets.poolSearchRelays.length > 0 ? sets.poolSearchRelays : sets.poolReadRelays;
  }
  return groupListRequestRelays(filters, sets.preferredReadRelays, sets.poolReadRelays);
}

/** The account's group list may lie on the servers that it names, so requests that can match it ask them all. */
function groupListRequestRelays<Relays extends readonly string[]>(
  filters: readonly NostrFilter[],
  narrowed: Relays,
  full: Relays,
): Relays {
  const mayMatchGroupList = filters.some(({ kinds }) => !kinds || kinds.includes(GROUP_LIST_KIND));
  return narrowed.length === 0 || mayMatchGroupList ? full : narrowed;
}
