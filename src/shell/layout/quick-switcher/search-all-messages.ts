import type { ChannelId, CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import { toUnsignedEvent } from '#src/community/sync/store/community-store.ts';
import { searchChannelMessages } from '#src/community/sync/store/message-search.ts';
import { joinPeerKey } from '#src/dm/conversation-key.ts';
import { searchDm17Messages } from '#src/dm/store/search-messages.ts';
import type { DmConversationKey } from '#src/dm/types.ts';

const LIMIT = 30;

export interface MessageHit {
  readonly id: EventId;
  readonly author: Pubkey;
  readonly content: string;
  readonly createdAt: number;
  /** Where it leads. */
  readonly path: string;
  readonly place: { readonly channelId: ChannelId } | { readonly conversation: DmConversationKey };
}

export interface SearchedPlaces {
  readonly self: Pubkey | undefined;
  readonly communityId: CommunityId | undefined;
  readonly channelIds: readonly ChannelId[];
  /** Only these conversations are looked through. */
  readonly conversations: ReadonlySet<string>;
}

/** Messages that hold every word, the newest first, from all that this device has. */
export async function searchAllMessages(
  text: string,
  { channelIds, communityId, conversations, self }: SearchedPlaces,
  signal: AbortSignal,
): Promise<MessageHit[]> {
  const ofChannels = async (): Promise<MessageHit[]> => {
    if (!communityId || channelIds.length === 0) return [];
    const rows = await searchChannelMessages(communityId, channelIds, { query: text, limit: LIMIT, signal });
    return rows.map((row) => ({
      id: row.rumorId,
      author: row.author,
      content: row.content,
      createdAt: row.createdAt,
      path: buildRoutePath({
        kind: 'tavrine',
        communityId,
        channelId: row.channelIdHex,
        threadRoot: commentRootEventId(toUnsignedEvent(row)),
        messageId: row.rumorId,
      }),
      place: { channelId: row.channelIdHex },
    }));
  };
  const ofPeople = async (): Promise<MessageHit[]> => {
    if (!self || conversations.size === 0) return [];
    const options = { limit: LIMIT, allowedConversationKeys: conversations, signal };
    const rows = await searchDm17Messages(self, text, options);
    return rows.map(({ author, content, createdAt, peers, rumorId }) => {
      const conversation = joinPeerKey(peers);
      const path = buildRoutePath({ kind: 'dm', peer: conversation, messageId: rumorId });
      return { id: rumorId, author, content, createdAt, path, place: { conversation } };
    });
  };
  const found = await Promise.all([ofChannels(), ofPeople()]);
  return found
    .flat()
    .toSorted((a, b) => b.createdAt - a.createdAt)
    .slice(0, LIMIT);
}
