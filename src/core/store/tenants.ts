// Tenants are separate event stores within the device database.
import type { Pubkey, RelayUrl } from '../contracts/ids.ts';

export const STORE_TENANTS = { main: 'main', t2Park: 't2park', serviceQueue: 'svc' } as const;

/** Events that are only meaningful on their relay (NIP-29). Relays show different ones to each account. */
export const nip29TenantId = (relay: RelayUrl, account: Pubkey | null) =>
  account ? `nip29:${account} ${relay}` : `nip29:${relay}`;

/** For measurements: all communities share one label, and so do all group relays. */
export function tenantLabel(id: string): string {
  const colon = id.indexOf(':');
  return colon < 0 ? id : `${id.slice(0, colon)}:*`;
}
