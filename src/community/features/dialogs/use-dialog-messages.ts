import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { channelHistoryScope, channelScope } from '#src/core/names/wire-scopes.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useMessagesToShow } from '#src/chat/timeline/list/hidden/use-messages-to-show.ts';
import { assembleChatRows } from '#src/community/sync/rows/assemble-chat-rows.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { openedRumorToEvent } from '#src/community/view/transport/display-events.ts';
import { useChannelRules } from '#src/community/view/use-channel-rules.ts';
import { useCommunityMessageRules } from '#src/community/view/use-community-message-rules.ts';
import { useQuarantines } from '#src/community/view/use-quarantines.ts';
import type { DialogMessageRef } from './dialog-entries.ts';
import type { FoldedDialog } from './fold-dialogs.ts';
import { dialogRefs, loadDialogRows } from './load-dialog.ts';

const NOTHING: readonly TimelineMessage[] = [];

/**
 * A dialog's messages with their threads, as far as this device has stored them. `undefined` while they are being read.
 */
export const useDialogMessages = (dialog: FoldedDialog) => useReferredMessages(dialogRefs(dialog));

/** Like `useDialogMessages`, for messages of several dialogs. */
export function useReferredMessages(all: readonly DialogMessageRef[]): readonly TimelineMessage[] | undefined {
  const { channels, community } = useCommunityPage();
  const queryClient = useQueryClient();
  const self = useCurrentUser().user?.pubkey;
  const { mutedPubkeys } = useContext(MuteListContext);
  const rules = useCommunityMessageRules(community, false);
  const rulesOf = useChannelRules(community, channels);
  const quarantines = useQuarantines(community?.idHex);
  const refs = all.filter(({ source }) => channels.some(({ idHex }) => idHex === source));
  const communityIdHex = community?.idHex;
  const queryKey = ['dialog-messages', communityIdHex ?? '', refs.map(({ id }) => id).join()];
  const { data } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey,
    queryFn: ({ signal }) => (communityIdHex ? loadDialogRows(communityIdHex, refs, signal) : []),
    enabled: communityIdHex !== undefined,
    placeholderData: keepPreviousData,
    structuralSharing: false,
  });
  useWireScopes((scopes) => {
    const isNew = refs.some(
      ({ source }) => scopes.has(channelScope(source)) || scopes.has(channelHistoryScope(source)),
    );
    if (isNew) void queryClient.invalidateQueries({ queryKey });
  });
  const isReady = data !== undefined && rules.ready;
  const messages = isReady
    ? data.flatMap(([channelId, rows]) => {
        const folded = assembleChatRows(rows, nowSeconds(), rules, { self, ...rulesOf(channelId) });
        const hidden = [folded.quarantined, folded.ruled, quarantines(channelId)];
        return folded.messages
          .filter(({ author, rumorId }) => !mutedPubkeys.has(author) && !hidden.some((ids) => ids.has(rumorId)))
          .map(openedRumorToEvent);
      })
    : NOTHING;
  const shown = useMessagesToShow(messages);
  return isReady ? shown : undefined;
}
