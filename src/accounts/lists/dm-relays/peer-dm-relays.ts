import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { newestRelayListEvent, parseRelayListTags, RELAY_LIST_KIND } from '#src/core/relay/relay-list.ts';
import { queryRelaySet, type ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';
import { pickNewestReplaceable } from '../own/editions.ts';
import { DM_RELAY_LIST_KIND, dmRelayListUrls } from './dm-relay-list.ts';

const TIMEOUT_MS = 6_000;
/** The user may be waiting to send. */
const GRACE_MS = 1_500;

interface PeerLookup {
  /**
   * Also query the relays that the peer names. Only for people whom the account knows: others could make this device
   * connect to any address.
   */
  readonly followPeerRelays: boolean;
}

/**
 * The relays on which a user wants to receive private messages; empty when they have no such list. Rejects when no
 * relay answered: the message could otherwise go to relays that the recipient doesn't read.
 */
export async function fetchPeerDmRelays(
  pool: ReadingPool,
  pubkey: string,
  relays: readonly string[],
  signal: AbortSignal | undefined,
  { followPeerRelays }: PeerLookup,
): Promise<readonly RelayUrl[]> {
  const ask = (urls: readonly string[], ...kinds: readonly number[]) => {
    const filters = kinds.map((kind) => ({ kinds: [kind], authors: [pubkey], limit: 1 }));
    const stop = AbortSignal.any([AbortSignal.timeout(TIMEOUT_MS), ...(signal ? [signal] : [])]);
    return queryRelaySet(pool, urls, filters, stop, { graceMs: GRACE_MS });
  };
  const { answered, events: found } = await ask(relays, DM_RELAY_LIST_KIND, RELAY_LIST_KIND);
  const peerRelays = followPeerRelays ? writeRelaysOf(found, pubkey) : [];
  const more = peerRelays.length > 0 ? (await ask(peerRelays, DM_RELAY_LIST_KIND)).events : [];
  const list = pickNewestReplaceable([...found, ...more], pubkey, DM_RELAY_LIST_KIND);
  if (!list && answered.length === 0) throw new Error('No relay could tell where this person is reached');
  return dmRelayListUrls(list);
}

function writeRelaysOf(events: readonly NostrEvent[], pubkey: string): RelayUrl[] {
  const list = newestRelayListEvent(events.filter((event) => event.pubkey === pubkey));
  const entries = list ? parseRelayListTags(list) : [];
  return entries.flatMap(({ url, write }) => (write && !isPrivateHost(url) ? [url] : []));
}
