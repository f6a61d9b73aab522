import { useContext, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { tavrineMentionReadKey } from '#src/core/names/room-keys.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import type { ChatRow } from '#src/community/sync/rows/types.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { rowsByChannel } from '#src/community/sync/store/rows-by-channel.ts';
import type { CommunityMessageRules } from '../community-message-rules.ts';
import { DisplayEvents } from '../transport/display-events.ts';
import { type ChannelRulesLookup, useChannelRules } from '../use-channel-rules.ts';
import { useCommunityMessageRules } from '../use-community-message-rules.ts';
import { useQuarantines } from '../use-quarantines.ts';
import { useMentionRows } from './use-mention-rows.ts';

export interface CommunityMentions {
  /** Newest first. */
  readonly mentions: readonly TimelineMessage[];
  readonly isLoading: boolean;
  readonly hasNew: boolean;
  readonly markRead: (secs: number) => void;
  readonly markAllRead: () => void;
}

/** The messages that mention the account, from all channels of a community, as stored on this device. */
export function useTavrineMentions(
  community: Community | undefined,
  channels: readonly CommunityChannel[],
): CommunityMentions {
  const communityIdHex = community?.idHex;
  const viewer = useCurrentUser().user?.pubkey;
  const { mutedPubkeys } = useContext(MuteListContext);
  const { markRead, readState } = useReadState();
  const rules = useCommunityMessageRules(community, false);
  const rulesOf = useChannelRules(community, channels, false);
  const quarantines = useQuarantines(communityIdHex);
  const { isLoading, rows, standingOf } = useMentionRows({
    community,
    channelIds: channels.map(({ idHex }) => idHex),
    rules,
  });
  const [displayEvents] = useState(() => new DisplayEvents());
  const shown = foldMentions(rows, rules, (id) => ({ ...rulesOf(id), standing: standingOf(id) }), viewer).filter(
    ({ author, channelIdHex, rumorId }) =>
      !mutedPubkeys.has(author) && !(channelIdHex && quarantines(channelIdHex).has(rumorId)),
  );
  const mentions = displayEvents.of(shown);

  const readKey = tavrineMentionReadKey(communityIdHex ?? '');
  const latest = mentions[0]?.created_at ?? 0;
  const markReadUntil = (secs: number) => {
    if (communityIdHex && secs > 0) markRead(readKey, secs);
  };
  return {
    mentions,
    isLoading,
    hasNew: latest > (readState[readKey] ?? 0),
    markRead: markReadUntil,
    markAllRead: () => markReadUntil(latest),
  };
}

/** Applies the rules of each channel: includes edits, and leaves out messages that are deleted or hidden there. */
function foldMentions(
  rows: readonly ChannelRumor[],
  rules: CommunityMessageRules,
  rulesOf: ChannelRulesLookup,
  viewer: Pubkey | undefined,
): ChatRow[] {
  const ofChannels = Array.from(rowsByChannel(rows), ([channelIdHex, group]) => {
    const { messages, ruled } = assembleChatRows(group, nowSeconds(), rules, {
      self: viewer,
      ...rulesOf(channelIdHex),
    });
    return messages.filter(({ rumorId }) => !ruled.has(rumorId));
  });
  return ofChannels.flat().sort(newestFirst);
}

const newestFirst = (a: ChatRow, b: ChatRow): number => b.ms - a.ms;
