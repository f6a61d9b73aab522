import { skipToken, useQuery } from '@tanstack/react-query';
import { useContext } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import { replyParentIdOf } from '#src/chat/timeline/fold/message-references.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { unseenKeys } from '#src/chat/timeline/room/unseen-keys.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import { loadChannelMessagesById } from '#src/community/sync/store/channel-queries.ts';
import { openedRumorToEvent } from '../transport/display-events.ts';
import { useChannelRules } from '../use-channel-rules.ts';
import { useCommunityMessageRules } from '../use-community-message-rules.ts';
import { useQuarantines } from '../use-quarantines.ts';
import { channelIdOf } from '../feed/plan-feed-rows.ts';

/** Older messages to which messages of these channels reply. */
const replyParentsKey = (communityId: CommunityId | null, channelIds: string, messageIds: string) =>
  ['tavrine', 'reply-parents', communityId, channelIds, messageIds] as const;

const STALE_MS = 30_000;
const EMPTY_REPLY_PARENTS: ReadonlyMap<string, TimelineMessage> = new Map();

/**
 * The messages to which these reply and that `known` lacks, by id. Loaded from this device, with the rules of their
 * channels applied.
 */
export function useChannelReplyParents(
  community: Community | undefined,
  channels: readonly CommunityChannel[],
  messages: readonly TimelineMessage[],
  known: { has(id: string): boolean },
  parentIdOf: (message: TimelineMessage) => string | undefined = replyParentIdOf,
): ReadonlyMap<string, TimelineMessage> {
  const self = useCurrentUser().user?.pubkey;
  const { mutedPubkeys } = useContext(MuteListContext);
  const rules = useCommunityMessageRules(community);
  const rulesOf = useChannelRules(community, channels);
  const quarantines = useQuarantines(community?.idHex);
  const ids = unseenKeys(messages, known, parentIdOf);
  const missing = new Set(ids);
  const byChannel = new Map<ChannelId, string[]>();
  for (const message of messages) {
    const id = parentIdOf(message);
    if (id && missing.delete(id)) appendTo(byChannel, channelIdOf(message) as ChannelId, id);
  }
  const communityIdHex = community?.idHex;
  const { data } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: replyParentsKey(communityIdHex ?? null, channels.map(({ idHex }) => idHex).join(), ids.join()),
    queryFn:
      communityIdHex && ids.length > 0
        ? ({ signal }) =>
            Promise.all(
              Array.from(
                byChannel,
                async ([channelId, group]) =>
                  [channelId, await loadChannelMessagesById(communityIdHex, channelId, group, { signal })] as const,
              ),
            )
        : skipToken,
    staleTime: STALE_MS,
    // Don't keep results from another channel.
    placeholderData: (before, last) =>
      last?.queryKey[2] === communityIdHex && last?.queryKey[3] === channels.map(({ idHex }) => idHex).join()
        ? before
        : undefined,
  });
  if (!data || !rules.ready) return EMPTY_REPLY_PARENTS;
  const parents = data.flatMap(([channelId, rows]) => {
    const { messages: shown, ruled } = assembleChatRows(rows, nowSeconds(), rules, { self, ...rulesOf(channelId) });
    const held = quarantines(channelId);
    return shown.filter(
      ({ author, rumorId }) => !mutedPubkeys.has(author) && !held.has(rumorId) && !ruled.has(rumorId),
    );
  });
  return parents.length > 0
    ? new Map(parents.map((row) => [row.rumorId, openedRumorToEvent(row)]))
    : EMPTY_REPLY_PARENTS;
}
