// What screens ask about the history of a channel, apart from the reading itself.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import type { ChannelId, RelayUrl } from '#src/core/contracts/ids.ts';
import { isRelayCoolingDown } from '#src/core/relay/relay-cooldown.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';

const MAX_QUERY_RELAYS = 2;

/** Channels whose last round found wraps and could open none. */
export const unopenedChannels = new Set<ChannelId>();

export const channelHasOnlyUnopenedWraps = (channelIdHex: ChannelId): boolean => unopenedChannels.has(channelIdHex);

/** The relays that are asked for older history: two that can be reached are enough. */
export function channelQueryRelays({ relays }: Pick<Community, 'relays'>): RelayUrl[] {
  const reachable = relays.filter((relay) => !isRelayCoolingDown(relay));
  return (reachable.length > 0 ? reachable : [...relays]).slice(0, MAX_QUERY_RELAYS);
}

/** Names what a history is read from. With a new key, or the end of an old one, it is another history. */
export function channelStreamsSignature({ streams }: Pick<CommunityChannel, 'streams'>): string {
  const entries = new Set(streams.map(({ group, retiredAt }) => `${group.pk}@${retiredAt ?? ''}`));
  return bytesToHex(sha256(utf8ToBytes(`v2|${[...entries].toSorted().join(',')}`)));
}
