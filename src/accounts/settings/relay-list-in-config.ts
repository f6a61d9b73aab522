import type { AppConfig } from '#src/core/config/app-config.ts';
import { isNewerThanSynced, type RelayListDiscovery } from '#src/core/relay/relay-list.ts';

/** The settings follow the relay list that the account publishes, unless they know a newer one. */
export function withRelayList(config: AppConfig, { event, relays }: RelayListDiscovery): AppConfig {
  const { relayMetadata } = config;
  if (relayMetadata.pubkey === event.pubkey && !isNewerThanSynced(event, relayMetadata)) return config;
  const { created_at: updatedAt, id: eventId, pubkey } = event;
  return { ...config, relayMetadata: { relays, updatedAt, eventId, pubkey } };
}
