// Tenants are separate event stores within the device database.
import type { NostrFilter } from '../contracts/events.ts';
import type { Pubkey, RelayUrl } from '../contracts/ids.ts';
import type { DbUsage, RumorStore, SarvikDB } from '../contracts/store.ts';

export const STORE_TENANTS = { main: 'main', t2Park: 't2park', serviceQueue: 'svc' } as const;

/** Events that are only meaningful on their relay (NIP-29). Relays show different ones to each account. */
export const nip29TenantId = (relay: RelayUrl, account: Pubkey | null) =>
  account ? `nip29:${account} ${relay}` : `nip29:${relay}`;

/** For measurements: all communities share one label, and so do all group relays. */
export function tenantLabel(id: string): string {
  const colon = id.indexOf(':');
  return colon < 0 ? id : `${id.slice(0, colon)}:*`;
}

/** The number of events per tenant, without empty tenants and those that can't be counted. */
export async function tenantUsage(db: SarvikDB): Promise<DbUsage['tenants']> {
  const ids = (await db.tenantIds()).sort();
  const counts = await Promise.all(ids.map((id) => countOrZero(db.tenant(id), {})));
  return ids.map((id, index) => ({ id, rumors: counts[index] ?? 0 })).filter(({ rumors }) => rumors > 0);
}

export async function countOrZero(store: RumorStore, filter: NostrFilter): Promise<number> {
  try {
    return (await store.count([filter])).count;
  } catch {
    return 0;
  }
}
