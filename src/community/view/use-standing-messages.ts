import { useContext } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import type { ChatRow } from '#src/community/sync/rows/types.ts';
import type { FoundRows } from '#src/community/sync/store/message-search.ts';
import { rowsByChannel } from '#src/community/sync/store/rows-by-channel.ts';
import { useChannelRules } from './use-channel-rules.ts';
import { useCommunityMessageRules } from './use-community-message-rules.ts';
import { useQuarantines } from './use-quarantines.ts';

export interface StandingMessages {
  /** Until then, `among` returns no messages. */
  readonly isReady: boolean;
  /** Returns those messages that their channels would show, newest first. */
  readonly among: (found: FoundRows) => ChatRow[];
}

/**
 * Filters messages that were found somewhere in these channels by the channels' rules. If `enabled` is false, no relay
 * is asked on behalf of this screen.
 */
export function useStandingMessages(
  community: Community | undefined,
  channels: readonly CommunityChannel[],
  enabled = true,
): StandingMessages {
  const self = useCurrentUser().user?.pubkey;
  const { mutedPubkeys } = useContext(MuteListContext);
  const rules = useCommunityMessageRules(community, enabled);
  const rulesOf = useChannelRules(community, channels);
  const quarantineOf = useQuarantines(community?.idHex);
  const among = ({ answers, rows }: FoundRows): ChatRow[] =>
    Array.from(rules.ready ? rowsByChannel(rows) : [], ([id, group]) => {
      const isKnown = channels.some(({ idHex }) => idHex === id);
      const hidden = quarantineOf(id);
      const { messages, ruled } = assembleChatRows(isKnown ? group : [], nowSeconds(), rules, {
        self,
        ...rulesOf(id),
        answers: answers.filter(({ channelIdHex }) => channelIdHex === id),
      });
      return messages.filter(
        ({ author, rumorId }) => !mutedPubkeys.has(author) && !hidden.has(rumorId) && !ruled.has(rumorId),
      );
    })
      .flat()
      .sort((a, b) => b.ms - a.ms);
  return { isReady: rules.ready, among };
}
