import { createContext } from 'react';
import type { BoostMap } from '#src/community/admin/listings/boost-events.ts';

export interface DiscoverBoosts {
  readonly boosts: BoostMap;
  /** Whose boosts count here; everybody's with null. */
  readonly vouchers: ReadonlySet<string> | null;
}

export const DiscoverBoostContext = createContext<DiscoverBoosts>({ boosts: new Map(), vouchers: new Set() });
