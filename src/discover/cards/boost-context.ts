import { createContext } from 'react';
import type { BoostMap } from '#src/community/admin/listings/boost-events.ts';

export interface DiscoverBoosts {
  readonly boosts: BoostMap;
  /** The users whose boosts count here. Null if everyone's do. */
  readonly vouchers: ReadonlySet<string> | null;
}

export const DiscoverBoostContext = createContext<DiscoverBoosts>({ boosts: new Map(), vouchers: new Set() });
