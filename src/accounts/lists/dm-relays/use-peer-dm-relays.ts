import { useQuery } from '@tanstack/react-query';
import { useContext } from 'react';
import { accountWriteRelays, dmRelaysOf, RELAY_SETTINGS } from '#src/core/config/account-relays.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { peerDmRelaysKey } from '#src/core/names/query-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useKnownPeers } from '../follows/use-known-peers.ts';
import { fetchPeerDmRelays } from './peer-dm-relays.ts';

export type PeerDmRelays = ReadonlyMap<string, readonly RelayUrl[]>;

const STALE_MS = 300_000;
const NO_RELAYS: readonly RelayUrl[] = [];
const NOBODY: PeerDmRelays = new Map();

/** By public key, where these people want their private messages; an empty list for those who have not said. */
export function usePeerDmRelays(pubkeys: readonly string[]): PeerDmRelays {
  const { nostr } = useNostr();
  const relaySettings = useSettings(...RELAY_SETTINGS);
  const own = useContext(CurrentUserContext).user?.pubkey;
  const { isKnown } = useKnownPeers();
  const peers = [...new Set(pubkeys)].filter(Boolean).toSorted();
  const relays = normalizeRelayList([...accountWriteRelays(relaySettings, own), ...dmRelaysOf(relaySettings)]);
  const known = peers.map((pubkey) => (isKnown(pubkey, false) ? '1' : '0')).join('');
  const { data = NOBODY } = useQuery({
    queryKey: peerDmRelaysKey(peers, relays, known),
    // Without the query's signal: whoever has left the screen may be about to send all the same.
    queryFn: async (): Promise<PeerDmRelays> =>
      new Map(
        await Promise.all(
          peers.map(async (pubkey, at) => {
            const lookup = { followPeerRelays: known[at] === '1' };
            const found = await fetchPeerDmRelays(nostr, pubkey, relays, undefined, lookup).catch(() => NO_RELAYS);
            return [pubkey, found] as const;
          }),
        ),
      ),
    enabled: peers.length > 0,
    staleTime: STALE_MS,
  });
  return data;
}

export const usePeerDmRelaysOf = (pubkey: string | undefined): readonly RelayUrl[] =>
  usePeerDmRelays(pubkey ? [pubkey] : []).get(pubkey ?? '') ?? NO_RELAYS;
