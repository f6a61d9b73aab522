// Which relays an account reads from and writes to, according to its settings.
import type { RelayUrl } from '../contracts/ids.ts';
import type { AppConfig } from './app-config.ts';
import { normalizeRelayList } from './relay-url.ts';

/** The settings that determine an account's relays, for `useSettings`. */
export const RELAY_SETTINGS = [
  'appRelays',
  'broadcastRelays',
  'dmRelays',
  'relayMetadata',
  'useAppRelays',
  'useUserRelays',
] as const satisfies readonly (keyof AppConfig)[];

export type RelaySettings = Pick<AppConfig, (typeof RELAY_SETTINGS)[number]>;

const appRelaysInUse = (config: RelaySettings): readonly string[] => (config.useAppRelays ? config.appRelays : []);

/** As stored, not normalised. */
export const dmRelaysOf = (config: RelaySettings): string[] => [
  ...new Set([...config.dmRelays, ...appRelaysInUse(config)]),
];

export const broadcastRelaysOf = (config: RelaySettings): RelayUrl[] =>
  config.useAppRelays ? normalizeRelayList(config.broadcastRelays) : [];

/** The account's own read relays, as stored. A list without a recorded owner counts as the account's. */
export const accountReadRelays = (config: RelaySettings, pubkey?: string): string[] =>
  ownRelays(config, 'read', pubkey);

/** The account's own write relays, as stored. */
export const accountUserWriteRelays = (config: RelaySettings, pubkey?: string): string[] =>
  ownRelays(config, 'write', pubkey);

export const allAccountRelays = (config: RelaySettings, pubkey?: string): RelayUrl[] =>
  normalizeRelayList([
    ...appRelaysInUse(config),
    ...accountReadRelays(config, pubkey),
    ...accountUserWriteRelays(config, pubkey),
  ]);

export const accountWriteRelays = (config: RelaySettings, pubkey?: string): RelayUrl[] =>
  normalizeRelayList([...appRelaysInUse(config), ...accountUserWriteRelays(config, pubkey)]);

/**
 * Where the account's own lists and settings are read and written. Its published write relays are always included, even
 * if the account doesn't use them otherwise, because the user's other Nostr apps look there.
 */
export function selfStateRelays(config: RelaySettings, pubkey?: string): RelayUrl[] {
  return normalizeRelayList([...accountWriteRelays(config, pubkey), ...publishedWriteRelays(config, pubkey)]);
}

/** The write relays in the account's published list, whether or not that list is in use here. */
export function publishedWriteRelays({ relayMetadata }: Pick<AppConfig, 'relayMetadata'>, pubkey?: string): RelayUrl[] {
  const { relays, pubkey: owner } = relayMetadata;
  const isOwn = owner !== undefined && owner === pubkey;
  return isOwn ? normalizeRelayList(relays.filter(({ write }) => write).map(({ url }) => url)) : [];
}

function ownRelays(config: RelaySettings, use: 'read' | 'write', pubkey?: string): string[] {
  const { relays, pubkey: owner } = config.relayMetadata;
  const isSomeoneElses = pubkey && owner && owner !== pubkey;
  if (!config.useUserRelays || isSomeoneElses) return [];
  return relays.filter((relay) => relay[use]).map((relay) => relay.url);
}
