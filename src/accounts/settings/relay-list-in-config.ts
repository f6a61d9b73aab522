import type { AppConfig } from '#src/core/config/app-config.ts';
import { isNewerThanSynced, type RelayListDiscovery } from '#src/core/relay/relay-list.ts';

/** Copies the account's published relay list to the settings, unless they are based on a newer one. */
export function withRelayList(config: AppConfig, { event, relays }: RelayListDiscovery): AppConfig {
  const { relayMetadata } = config;
  if (relayMetadata.pubkey === event.pubkey && !isNewerThanSynced(event, relayMetadata)) return config;
  const { created_at: updatedAt, id: eventId, pubkey } = event;
  return { ...config, relayMetadata: { relays, updatedAt, eventId, pubkey } };
}
