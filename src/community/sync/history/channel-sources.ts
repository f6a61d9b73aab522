// What screens need to know about a channel's history, without the code for reading it.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import type { ChannelId, RelayUrl } from '#src/core/contracts/ids.ts';
import { isRelayCoolingDown } from '#src/core/relay/relay-cooldown.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';

const MAX_QUERY_RELAYS = 2;

/** Channels whose last round only found wraps that couldn't be decrypted. */
export const unopenedChannels = new Set<ChannelId>();

export const channelHasOnlyUnopenedWraps = (channelIdHex: ChannelId): boolean => unopenedChannels.has(channelIdHex);

/** The relays to query for older history. Two reachable ones are enough. */
export function channelQueryRelays({ relays }: Pick<Community, 'relays'>): RelayUrl[] {
  const reachable = relays.filter((relay) => !isRelayCoolingDown(relay));
  return (reachable.length > 0 ? reachable : [...relays]).slice(0, MAX_QUERY_RELAYS);
}

/** Identifies the streams of a history. It changes when a key is added or retired. */
export function channelStreamsSignature({ streams }: Pick<CommunityChannel, 'streams'>): string {
  const entries = new Set(streams.map(({ group, retiredAt }) => `${group.pk}@${retiredAt ?? ''}`));
  return bytesToHex(sha256(utf8ToBytes(`v3|${[...entries].toSorted().join(',')}`)));
}
