import { useEffect, useEffectEvent } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { useIsSettingsOverlayOpen } from '#src/shell/routes/overlays.ts';
import { useCommunityUnread } from '../state/unread-context.ts';

/** Marks the channel as read up to there, for as long as somebody looks at it. */
export function useReadMark(channelId: ChannelId | undefined, newestSecs: number): void {
  const { byChannel, markRead } = useCommunityUnread();
  const isCovered = useIsSettingsOverlayOpen();
  const latest = Math.max(newestSecs, (channelId && byChannel.get(channelId)?.latest) ?? 0);
  const mark = useEffectEvent(() => {
    if (channelId && !isCovered && document.visibilityState === 'visible') markRead(channelId, latest);
  });
  useEffect(() => {
    mark();
    document.addEventListener('visibilitychange', mark);
    return () => document.removeEventListener('visibilitychange', mark);
  }, [channelId, latest, isCovered]);
}
