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

/** Where somebody else wants private messages. Their own relays may be asked or not. */
const peerDmRelaysKey = (pubkey: string, relays: readonly string[], isKnown: boolean) =>
  ['dm-relay-list', 'peer', pubkey, relays.join(','), isKnown] as const;

export type PeerDmRelays = ReadonlyMap<string, readonly RelayUrl[]>;

const STALE_MS = 300_000;
const NO_RELAYS: readonly RelayUrl[] = [];

/** By public key, where these people want their private messages; an empty list for those who have not said. */
export function usePeerDmRelays(pubkeys: readonly string[]): PeerDmRelays {
  const queryFor = usePeerQuery();
  const { isKnown } = useKnownPeers();
  const peers = [...new Set(pubkeys)].filter(Boolean).toSorted();
  return useQueries({ queries: peers.map((pubkey) => queryFor(pubkey, isKnown(pubkey, false))), combine: listAll });
}

export const usePeerDmRelaysOf = (pubkey: string | undefined): readonly RelayUrl[] =>
  usePeerDmRelays(pubkey ? [pubkey] : []).get(pubkey ?? '') ?? NO_RELAYS;

/** For sending. Whoever writes to somebody may call the relays that this person names. */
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
  const own = useContext(CurrentUserContext).user?.pubkey;
  return useMemo(() => {
    const relays = normalizeRelayList([...accountWriteRelays(relaySettings, own), ...dmRelaysOf(relaySettings)]);
    return (pubkey: string, isKnown: boolean) => ({
      queryKey: peerDmRelaysKey(pubkey, relays, isKnown),
      // Without the query's signal: whoever has left the screen may be about to send all the same.
      queryFn: async (): Promise<PeerRelays> => ({
        pubkey,
        relays: await fetchPeerDmRelays(nostr, pubkey, relays, undefined, { followPeerRelays: isKnown }),
      }),
      staleTime: STALE_MS,
    });
  }, [nostr, relaySettings, own]);
}

const listAll = (results: readonly UseQueryResult<PeerRelays>[]): PeerDmRelays =>
  new Map(results.flatMap(({ data }) => (data ? [[data.pubkey, data.relays] as const] : [])));
