import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { CHANNEL_MESSAGE_KINDS } from './channel-kinds.ts';
import { channelOf, communityStore, toPlainRumor } from './community-store.ts';
import { queryChannelEvents, withoutExpired } from './query-channel-rumors.ts';

/** Whether the author has written a message after `sinceMs`, in any channel. */
export async function hasChannelPostSince(
  communityIdHex: CommunityId,
  author: Pubkey,
  sinceMs: number,
  options?: QueryOptions,
): Promise<boolean> {
  const filter = { kinds: CHANNEL_MESSAGE_KINDS, authors: [author], since: Math.floor(sinceMs / 1000), limit: 20 };
  const events = withoutExpired(await communityStore(communityIdHex).query([filter], options));
  return events.some((event) => channelOf(event) !== undefined && toPlainRumor(event).ms > sinceMs);
}

/**
 * Whether the author has written with a writer's key at `sinceMs` or later. Includes messages that have expired since.
 */
export async function hasWriterPostSince(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  author: Pubkey,
  sinceMs: number,
  options?: QueryOptions,
): Promise<boolean> {
  const filter = { kinds: CHANNEL_MESSAGE_KINDS, authors: [author], since: Math.floor(sinceMs / 1000) };
  const events = await queryChannelEvents(communityIdHex, channelIdHex, [filter], options);
  return events.some((event) => tagValue(event.tags, 'wepoch') !== undefined && toPlainRumor(event).ms >= sinceMs);
}
