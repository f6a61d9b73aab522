import { useQueries, useQueryClient, type UseQueryResult } from '@tanstack/react-query';
import { useContext, useMemo } from 'react';
import { accountWriteRelays, dmRelaysOf, RELAY_SETTINGS } from '#src/core/config/account-relays.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useKnownPeers } from '../follows/use-known-peers.ts';
import { fetchPeerDmRelays } from './peer-dm-relays.ts';

/** The private-message relays of another user. `isKnown` determines whether that user's own relays are queried. */
const peerDmRelaysKey = (pubkey: string, relays: readonly string[], isKnown: boolean) =>
  ['dm-relay-list', 'peer', pubkey, relays.join(','), isKnown] as const;

export type PeerDmRelays = ReadonlyMap<string, readonly RelayUrl[]>;

const STALE_MS = 300_000;
const NO_RELAYS: readonly RelayUrl[] = [];

/**
 * By public key, the relays on which these users want to receive private messages; empty for users without such a list.
 */
export function usePeerDmRelays(pubkeys: readonly string[]): PeerDmRelays {
  const queryFor = usePeerQuery();
  const { isKnown } = useKnownPeers();
  const peers = [...new Set(pubkeys)].filter(Boolean).toSorted();
  return useQueries({ queries: peers.map((pubkey) => queryFor(pubkey, isKnown(pubkey, false))), combine: listAll });
}

export const usePeerDmRelaysOf = (pubkey: string | undefined): readonly RelayUrl[] =>
  usePeerDmRelays(pubkey ? [pubkey] : []).get(pubkey ?? '') ?? NO_RELAYS;

/** For sending. When the account writes to a user, the relays that this user names may be queried. */
export function usePeerDmRelayLookup(): (pubkey: string) => Promise<readonly RelayUrl[]> {
  const queryClient = useQueryClient();
  const queryFor = usePeerQuery();
  return useMemo(
    () => async (pubkey) => (await queryClient.fetchQuery(queryFor(pubkey, true))).relays,
    [queryClient, queryFor],
  );
}

interface PeerRelays {
  readonly pubkey: string;
  readonly relays: readonly RelayUrl[];
}

function usePeerQuery() {
  const { nostr } = useNostr();
  const relaySettings = useSettings(RELAY_SETTINGS);
  const me = useContext(CurrentUserContext).user?.pubkey;
  return useMemo(() => {
    const relays = normalizeRelayList([...accountWriteRelays(relaySettings, me), ...dmRelaysOf(relaySettings)]);
    return (pubkey: string, isKnown: boolean) => ({
      queryKey: peerDmRelaysKey(pubkey, relays, isKnown),
      // Doesn't use the query's signal: a user who has left the screen may still be about to send.
      queryFn: async (): Promise<PeerRelays> => ({
        pubkey,
        relays: await fetchPeerDmRelays(nostr, pubkey, relays, undefined, { followPeerRelays: isKnown }),
      }),
      staleTime: STALE_MS,
    });
  }, [nostr, relaySettings, me]);
}

const listAll = (results: readonly UseQueryResult<PeerRelays>[]): PeerDmRelays =>
  new Map(results.flatMap(({ data }) => (data ? [[data.pubkey, data.relays] as const] : [])));
