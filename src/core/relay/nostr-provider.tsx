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

/** Absent where pages are drawn without a network. */
export const NostrContext = createContext<NostrContextValue | undefined>(undefined);

/** The program's way to its relays. */
export function useNostr(): NostrContextValue {
  const value = useContext(NostrContext);
  if (!value) throw new Error('useNostr must be used within a NostrProvider');
  return value;
}

interface NostrProviderProps {
  /** From `planRelaySets`. */
  readonly relaySets: RelaySets;
  /** Who logs in to relays; absent when nobody is signed in. */
  readonly account?: AuthAccount;
  readonly children: ReactNode;
}

/**
 * Owns the connections to relays; stands inside an `EventStoreProvider`, whose store keeps what comes. There is one
 * pool for the life of the page: the account's choice only steers where requests go.
 */
export function NostrProvider({ relaySets, account, children }: NostrProviderProps) {
  const eventStore = useEventStore();
  const [{ pool, context }] = useState(() => {
    const relays = new RoutedRelayPool({ relaySets, account });
    return { pool: relays, context: { nostr: new CachingQueryLayer(relays, eventStore) } };
  });
  // Ahead of all other effects: the first requests of the screens must already follow the new choice.
  useInsertionEffect(() => pool.configure({ relaySets, account }), [pool, relaySets, account]);
  useEffect(() => pool.watch(), [pool]);
  return <NostrContext value={context}>{children}</NostrContext>;
}
