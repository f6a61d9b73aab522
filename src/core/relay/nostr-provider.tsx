import { createContext, useContext, useEffect, useInsertionEffect, useState, type ReactNode } from 'react';
import type { RelayPool } from '../contracts/relay.ts';
import { useEventStore } from '../store/use-event-store.tsx';
import { CachingQueryLayer } from './caching-query-layer.ts';
import { RoutedRelayPool } from './relay-pool.ts';
import type { RelaySets } from './relay-sets.ts';
import type { AuthAccount } from './user-auth.ts';

interface NostrContextValue {
  readonly nostr: RelayPool;
}

/** Absent where pages are rendered without a network. */
export const NostrContext = createContext<NostrContextValue | undefined>(undefined);

/** Access to the app's relays. */
export function useNostr(): NostrContextValue {
  const value = useContext(NostrContext);
  if (!value) throw new Error('useNostr must be used within a NostrProvider');
  return value;
}

interface NostrProviderProps {
  /** From `planRelaySets`. */
  readonly relaySets: RelaySets;
  /** The account that logs in to relays; absent when signed out. */
  readonly account?: AuthAccount;
  readonly children: ReactNode;
}

/**
 * Owns the relay connections. It must be inside an `EventStoreProvider`, whose store caches what the relays send. There
 * is one pool for the lifetime of the page; the account's settings only determine where requests go.
 */
export function NostrProvider({ relaySets, account, children }: NostrProviderProps) {
  const eventStore = useEventStore();
  const [{ pool, context }] = useState(() => {
    const relays = new RoutedRelayPool({ relaySets, account });
    return { pool: relays, context: { nostr: new CachingQueryLayer(relays, eventStore) } };
  });
  // Runs before all other effects, because the screens' first requests must already use the new settings.
  useInsertionEffect(() => pool.configure({ relaySets, account }), [pool, relaySets, account]);
  useEffect(() => pool.watch(), [pool]);
  return <NostrContext value={context}>{children}</NostrContext>;
}
