import { type Query, useQueries, useQueryClient, type UseQueryResult } from '@tanstack/react-query';
import { useContext, useMemo } from 'react';
import { accountWriteRelays, dmRelaysOf, RELAY_SETTINGS } from '#src/core/config/account-relays.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { fetchPeerDmRelays } from './peer-dm-relays.ts';

/** The private-message relays of another user. `isWriting` determines whether that user's own relays are queried. */
const peerDmRelaysKey = (pubkey: string, relays: readonly string[], isWriting: boolean) =>
  ['dm-relay-list', 'peer', pubkey, relays.join(','), isWriting] as const;

export type PeerDmRelays = ReadonlyMap<string, readonly RelayUrl[]>;

const STALE_MS = 300_000;
/** If a relay that may have the list didn't answer. */
const UNCLEAR_STALE_MS = 60_000;
const NO_RELAYS: readonly RelayUrl[] = [];

/**
 * By public key, the relays on which these users want to receive private messages, as far as the account's own relays
 * and this device know; otherwise empty. Relays that only the other user names aren't queried until the account writes
 * to them: they would learn who has opened the conversation.
 */
export function usePeerDmRelays(pubkeys: readonly string[]): PeerDmRelays {
  const queryFor = usePeerQuery();
  const peers = [...new Set(pubkeys)].filter(Boolean).toSorted();
  return useQueries({ queries: peers.map((pubkey) => queryFor(pubkey, false)), combine: listAll });
}

export const usePeerDmRelaysOf = (pubkey: string | undefined): readonly RelayUrl[] =>
  usePeerDmRelays(pubkey ? [pubkey] : []).get(pubkey ?? '') ?? NO_RELAYS;

/**
 * `fetchPeerDmRelays` for sending. If `isWriting`, it also queries the relays that the user names, and
 * `usePeerDmRelays` then returns the result, too.
 */
export function usePeerDmRelayLookup(): (pubkey: string, isWriting?: boolean) => ReturnType<typeof fetchPeerDmRelays> {
  const queryClient = useQueryClient();
  const queryFor = usePeerQuery();
  return useMemo(
    () =>
      async (pubkey, isWriting = true) => {
        const found = await queryClient.fetchQuery(queryFor(pubkey, isWriting));
        if (isWriting) queryClient.setQueryData(queryFor(pubkey, false).queryKey, found);
        return found.relays;
      },
    [queryClient, queryFor],
  );
}

interface PeerRelays {
  readonly pubkey: string;
  readonly relays: readonly RelayUrl[] | undefined;
}

function usePeerQuery() {
  const { nostr } = useNostr();
  const relaySettings = useSettings(RELAY_SETTINGS);
  const me = useContext(CurrentUserContext).user?.pubkey;
  return useMemo(() => {
    const relays = normalizeRelayList([...accountWriteRelays(relaySettings, me), ...dmRelaysOf(relaySettings)]);
    return (pubkey: string, isWriting: boolean) => ({
      queryKey: peerDmRelaysKey(pubkey, relays, isWriting),
      // Doesn't use the query's signal: a user who has left the screen may still be about to send.
      queryFn: async (): Promise<PeerRelays> => ({
        pubkey,
        relays: await fetchPeerDmRelays(nostr, pubkey, relays, undefined, { followPeerRelays: isWriting }),
      }),
      staleTime: ({ state }: Query<PeerRelays>) => (state.data?.relays ? STALE_MS : UNCLEAR_STALE_MS),
    });
  }, [nostr, relaySettings, me]);
}

const listAll = (results: readonly UseQueryResult<PeerRelays>[]): PeerDmRelays =>
  new Map(results.flatMap(({ data }) => (data?.relays ? [[data.pubkey, data.relays] as const] : [])));
