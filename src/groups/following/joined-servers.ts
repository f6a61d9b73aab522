// Reads the groups of servers that an account has joined, to follow them while their pages are closed.
import type { QueryClient } from '@tanstack/react-query';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { isRelayCoolingDown } from '#src/core/relay/relay-cooldown.ts';
import { isVelkRelayInfo, relayInfos } from '#src/core/relay/relay-info.ts';
import { relayInfoSoon } from '#src/core/relay/use-relay-info.ts';
import { withoutWronglyDated } from '../data/dated-ahead.ts';
import { READ_TIMEOUT_MS, readStored, type RelayReader } from '../data/read-from-relay.ts';
import { groupMetadataFilters, MAX_GROUPS, mergeRelayGroups, relayGroupsFromEvents } from '../model/relay-group.ts';
import { serverNameOf } from '../model/plain-name.ts';
import { relayKeyOf, signedByRelay } from '../model/relay-key.ts';
import type { RelayGroup } from '../types.ts';

export interface JoinedServer {
  readonly relay: RelayUrl;
  /** The server's own name, or its address. */
  readonly name: string;
  readonly isVelk: boolean;
  /** All groups that the server shows, whether or not the account has joined them. Sorted by name. */
  readonly groups: readonly RelayGroup[];
}

export interface ServerReading extends RelayReader {
  readonly queryClient: QueryClient;
  /** The account's own groups on the server. */
  readonly listedIds: readonly string[];
  /** Called with what is stored on the device, before the server has answered. */
  readonly onStored: (server: JoinedServer) => void;
  readonly signal: AbortSignal;
}

/** Never rejects. A server that can't be reached is queried less and less often, and its stored data is used. */
export async function readJoinedServer(reading: ServerReading): Promise<JoinedServer> {
  const { listedIds, nostr, onStored, queryClient, relay, signal } = reading;
  const isResting = isRelayCoolingDown(relay);
  await relayInfos.ready();
  const info = isResting ? relayInfos.get(relay) : await relayInfoSoon(queryClient, relay);
  const relayKey = relayKeyOf(info);
  const serverFrom = (events: readonly Rumor[]): JoinedServer => ({
    relay,
    name: serverNameOf(info, relay),
    isVelk: isVelkRelayInfo(info),
    groups: relayGroupsFromEvents(signedByRelay(events, relayKey), relay),
  });

  const stored = await readStored(reading, groupMetadataFilters(relayKey, listedIds));
  const known = serverFrom(stored);
  if (isResting) return known;
  if (!signal.aborted) onStored(known);
  const filter = { kinds: [GROUP_METADATA_KIND], ...(relayKey && { authors: [relayKey] }), limit: MAX_GROUPS };
  try {
    // Without any known groups there is nothing to follow yet, so the request isn't deferred.
    const turn = known.groups.length > 0 ? 'later' : undefined;
    const options = { signal, timeoutMs: READ_TIMEOUT_MS, turn } as const;
    const answer = await nostr.relay(relay).query([filter], options);
    return serverFrom(mergeRelayGroups(withoutWronglyDated(stored, answer), answer, answer.length < MAX_GROUPS));
  } catch {
    return known;
  }
}
