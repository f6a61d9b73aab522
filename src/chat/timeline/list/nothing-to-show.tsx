import { CloudAlert } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import type { MessageTimelineProps } from './message-timeline.tsx';

const MESSAGES = messageDescriptorMap({
  noMessagesYet: {
    id: 'messageTimeline.noMessagesYet',
    defaultMessage: 'No messages loaded yet. We’ll keep checking the relays for history in the background…',
  },
  loadMore: { id: 'messageTimeline.loadMore', defaultMessage: 'Load more' },
  catchingUp: { id: 'messageTimeline.catchingUp', defaultMessage: 'Catching up…' },
});

/** After this many pages without a row to show, the reader decides whether to go on. */
const MAX_EMPTY_PAGES = 10;

/** Replaces an empty list. The newest pages may hold only thread replies, so older ones are loaded. */
export function NothingToShow({
  syncing,
  syncFailed,
  emptyState,
  transport,
}: Pick<MessageTimelineProps, 'emptyState' | 'syncFailed' | 'syncing' | 'transport'>) {
  const { formatMessage } = useAppIntl();
  const { isReading, readOn } = useFirstRow(transport, Boolean(syncing || syncFailed));
  return (
    <div className="flex flex-1 flex-col overflow-y-auto">
      {syncFailed ? (
        <EmptyState icon={<CloudAlert />}>{formatMessage(MESSAGES.noMessagesYet)}</EmptyState>
      ) : syncing || isReading ? (
        <EmptyState icon={<Spinner />}>{formatMessage(MESSAGES.catchingUp)}</EmptyState>
      ) : (
        <>
          {emptyState}
          {readOn && (
            <Button onClick={readOn} className="mb-4 flex-none self-center">
              {formatMessage(MESSAGES.loadMore)}
            </Button>
          )}
        </>
      )}
    </div>
  );
}

/** Loads older pages until there is a row to show. `readOn` continues after the automatic limit. */
function useFirstRow({ hasMore, loadOlder, olderMayPrompt = false }: TimelineTransport, isPaused: boolean) {
  const [pagesLeft, setPagesLeft] = useState(olderMayPrompt ? 0 : MAX_EMPTY_PAGES);
  const isLoading = useRef(false);
  const canLoad = hasMore === true && loadOlder !== undefined && !isPaused;
  const isReading = canLoad && pagesLeft > 0;
  const readPage = useEffectEvent(async () => {
    if (isLoading.current) return;
    isLoading.current = true;
    await loadOlder?.().catch(() => 0); // The next page may succeed.
    isLoading.current = false;
    setPagesLeft((left) => left - 1);
  });
  useEffect(() => {
    if (isReading) void readPage();
  }, [isReading, pagesLeft]);
  return { isReading, readOn: canLoad && !isReading ? () => setPagesLeft(MAX_EMPTY_PAGES) : undefined };
}
