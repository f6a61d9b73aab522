import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import type { DrawnEntry } from '#src/chat/timeline/entries/types.ts';
import { disappearTimerOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';
import type { ChatRow } from '#src/community/sync/rows/types.ts';

const CommunityTimerNotice = lazyPart('page', async () => (await import('./timer-notice.tsx')).CommunityTimerNotice);

/** The notice that a member has changed how long messages are kept. */
export const timerEntryOf = rememberPerRow((notice: ChatRow): DrawnEntry => {
  const { author, createdAt, rumorId } = notice;
  const seconds = disappearTimerOf(notice) ?? 0;
  return {
    id: `dm-timer:${rumorId}`,
    createdAt,
    author,
    draw: () => (
      <SeldomPart place={<p className="h-8" />}>
        <CommunityTimerNotice author={author} seconds={seconds} />
      </SeldomPart>
    ),
  };
});
