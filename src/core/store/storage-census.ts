// For developers: counts the events in the device database by tenant and kind.
import { getLocalDb } from './local-db.ts';
import { countOrZero } from './database-usage.ts';
import { STORE_TENANTS } from './tenants.ts';

const DB_CENSUS_KINDS = [
  [3308, 'Tavrine control edition'],
  [3303, 'Tavrine rekey round'],
  [3309, 'Tavrine guestbook'],
  [9, 'chat message'],
  [7, 'reaction'],
  [1111, 'comment'],
  [1059, 'parked wrap'],
  [21_059, 'parked wrap (ephemeral)'],
] as const;

export interface TenantCensus {
  readonly tenant: string;
  readonly total: number;
  readonly byKind: readonly { readonly kind: number; readonly what: string; readonly count: number }[];
}

/** Largest tenant first. Never rejects: what can't be counted counts as 0. */
async function storageCensus(): Promise<TenantCensus[]> {
  const db = getLocalDb();
  const known = await db.tenantIds().catch(() => []);
  const census: TenantCensus[] = [];
  for (const tenant of new Set([...known, ...Object.values(STORE_TENANTS)])) {
    const store = db.tenant(tenant);
    const total = await countOrZero(store, {});
    const counts = await Promise.all(
      DB_CENSUS_KINDS.map(async ([kind, what]) => ({ kind, what, count: await countOrZero(store, { kinds: [kind] }) })),
    );
    census.push({ tenant, total, byKind: counts.filter(({ count }) => count > 0) });
  }
  return census.sort((a, b) => b.total - a.total);
}

export async function printStorageCensus(): Promise<TenantCensus[]> {
  const census = await storageCensus();
  const rows = census.map(({ tenant, total, byKind }) => ({
    tenant,
    rows: total,
    breakdown: byKind.map(({ kind, what, count }) => `${count}×${kind} (${what})`).join(', '),
  }));
  console.table(rows);
  return census;
}
