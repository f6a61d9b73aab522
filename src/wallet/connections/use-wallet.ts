import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext, useEffect } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import {
  addConnection,
  loadConnections,
  NO_CONNECTIONS,
  removeConnection,
  setActiveConnection,
  watchConnections,
} from './wallet-connections.ts';

const connectionsKey = (pubkey = '') => ['wallet-connections', pubkey] as const;

/** The wallets of the logged-in account. `isLoading`: whether it is still unknown if there are any. */
export function useWalletConnections() {
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const queryClient = useQueryClient();
  useEffect(
    () =>
      pubkey
        ? watchConnections(pubkey, () => void queryClient.invalidateQueries({ queryKey: connectionsKey(pubkey) }))
        : undefined,
    [pubkey, queryClient],
  );
  const { data = NO_CONNECTIONS, isLoading } = useQuery({
    queryKey: connectionsKey(pubkey),
    queryFn: () => loadConnections(pubkey ?? ''),
    enabled: pubkey !== undefined,
    networkMode: 'always',
  });
  return { ...data, isLoading };
}

export interface NewConnection {
  readonly connectionString: string;
  readonly alias: string;
}

export function useWalletChanges() {
  const pubkey = useContext(CurrentUserContext).user?.pubkey ?? '';
  const queryClient = useQueryClient();
  const options = {
    networkMode: 'always',
    onSettled: () => queryClient.invalidateQueries({ queryKey: connectionsKey(pubkey) }),
  } as const;
  return {
    add: useMutation({
      ...options,
      mutationFn: ({ alias, connectionString }: NewConnection) => addConnection(pubkey, connectionString, alias),
    }),
    remove: useMutation({ ...options, mutationFn: (text: string) => removeConnection(pubkey, text) }),
    activate: useMutation({ ...options, mutationFn: (text: string) => setActiveConnection(pubkey, text) }),
  };
}
