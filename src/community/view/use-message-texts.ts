import { useMemo, useSyncExternalStore } from 'react';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { channelHistoryScope, channelScope } from '#src/core/names/wire-scopes.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { throttled } from '#src/community/sync/history/throttle.ts';
import { messageTextsOf, type MessageTextsState, watchMessageTexts } from '#src/community/sync/store/message-texts.ts';

/** Throttled, because there are constant updates while older history is being fetched. */
const REFRESH_MS = 1_000;

/** Keeps the search index of the community up to date while the user searches. */
export function useMessageTexts(
  communityId: CommunityId | undefined,
  channelIds: readonly ChannelId[],
): MessageTextsState | undefined {
  const news = useMemo(
    () =>
      throttled(REFRESH_MS, () => {
        const texts = communityId && messageTextsOf(communityId);
        texts?.update().catch(() => {}); // The next update tries again.
      }),
    [communityId],
  );
  useWireScopes((scopes) => {
    if (channelIds.some((id) => scopes.has(channelScope(id)) || scopes.has(channelHistoryScope(id)))) news.ring();
  });
  return useSyncExternalStore(
    (listener) => (communityId ? watchMessageTexts(communityId, listener) : () => {}),
    () => communityId && messageTextsOf(communityId)?.state,
  );
}
