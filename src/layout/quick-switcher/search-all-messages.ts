import type { ChannelId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import type { Community } from '#src/community/protocol/types.ts';
import type { ChatRow } from '#src/community/sync/rows/types.ts';
import { toUnsignedEvent } from '#src/community/sync/store/community-store.ts';
import {
  type FoundRows,
  loadFound,
  NOTHING_FOUND,
  searchChannelMessages,
  searchMembersFirst,
} from '#src/community/sync/store/message-search.ts';
import { joinPeerKey } from '#src/dm/conversation-key.ts';
import { searchDm17Messages } from '#src/dm/store/search-messages.ts';
import type { DmConversationKey } from '#src/dm/types.ts';

export const MAX_HITS = 30;

export interface MessageHit {
  readonly id: EventId;
  readonly author: Pubkey;
  readonly content: string;
  readonly createdAt: number;
  /** The path of the message. */
  readonly path: string;
  readonly place: { readonly channelId: ChannelId } | { readonly conversation: DmConversationKey };
}

export interface SearchedPlaces {
  readonly self: Pubkey | undefined;
  readonly community: Community | undefined;
  readonly channelIds: readonly ChannelId[];
  /** Only these conversations are searched. */
  readonly conversations: ReadonlySet<string>;
}

export interface FoundMessages {
  /** Not filtered yet: the community's rules determine which of them are shown. */
  readonly inChannels: FoundRows;
  readonly fromPeople: readonly MessageHit[];
}

/** Searches the messages on this device that contain every word. */
export async function searchAllMessages(
  text: string,
  { channelIds, community, conversations, self }: SearchedPlaces,
  signal: AbortSignal,
): Promise<FoundMessages> {
  const ofChannels = async (): Promise<FoundRows> => {
    if (!community || channelIds.length === 0) return NOTHING_FOUND;
    const rows = await searchMembersFirst(community, (isBy) =>
      searchChannelMessages(community.idHex, channelIds, { query: text, isBy, limit: MAX_HITS, signal }),
    );
    return loadFound(community, rows.flat(), { signal });
  };
  const ofPeople = async (): Promise<MessageHit[]> => {
    if (!self || conversations.size === 0) return [];
    const options = { limit: MAX_HITS, allowedConversationKeys: conversations, signal };
    const rows = await searchDm17Messages(self, text, options);
    return rows.map(({ author, content, createdAt, peers, rumorId }) => {
      const conversation = joinPeerKey(peers);
      const path = buildRoutePath({ kind: 'dm', peer: conversation, messageId: rumorId });
      return { id: rumorId, author, content, createdAt, path, place: { conversation } };
    });
  };
  const [inChannels, fromPeople] = await Promise.all([ofChannels(), ofPeople()]);
  return { inChannels, fromPeople };
}

export function channelHit({ idHex: communityId }: Community, row: ChatRow): MessageHit {
  const { author, content, createdAt, rumorId: id } = row;
  const channelId = row.channelIdHex as ChannelId;
  const threadRoot = commentRootEventId(toUnsignedEvent(row));
  const path = buildRoutePath({ kind: 'tavrine', communityId, channelId, threadRoot, messageId: id });
  return { id, author, content, createdAt, path, place: { channelId } };
}
