import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { hasForumTitle } from '#src/community/protocol/rules/has-forum-title.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { deletedMessageIds } from '../rows/deleted-message-ids.ts';
import { loadRecentByChannel } from '../store/channel-queries.ts';
import type { RoomMarks } from './types.ts';

const PER_CHANNEL = 50;

/** Whether the device has a message that the account has not read. In muted channels only mentions count. */
export async function hasUnreadInCommunity(
  communityIdHex: CommunityId,
  channels: readonly CommunityChannel[],
  self: Pubkey,
  marks: RoomMarks,
): Promise<boolean> {
  const ids = channels.map(({ idHex }) => idHex);
  const recent = await loadRecentByChannel(communityIdHex, ids, { perChannel: PER_CHANNEL });
  return channels.some((channel) => {
    const isForum = marks.isForum(channel);
    const isMuted = marks.isMuted(communityIdHex, channel.idHex);
    const readUntil = marks.readUntil(channel.idHex);
    const rumors = recent.get(channel.idHex) ?? [];
    const deleted = deletedMessageIds(rumors);
    return rumors.some(({ author, createdAt, kind, rumorId, tags }) => {
      if (kind !== CHAT_MESSAGE_KIND || author === self || createdAt <= readUntil || deleted.has(rumorId)) return false;
      if (isForum && !hasForumTitle({ kind, tags })) return false;
      return !isMuted || tags.some(([name, pubkey]) => name === 'p' && pubkey === self);
    });
  });
}
