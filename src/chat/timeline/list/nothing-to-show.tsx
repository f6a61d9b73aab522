import { CloudAlert } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import type { MessageTimelineProps } from './message-timeline.tsx';

const MESSAGES = messageDescriptorMap({
  noMessagesYet: {
    id: 'messageTimeline.noMessagesYet',
    defaultMessage: 'No messages loaded yet. We’ll keep checking the relays for history in the background…',
  },
  catchingUp: { id: 'messageTimeline.catchingUp', defaultMessage: 'Catching up…' },
});

/** In place of a list without a row. */
export function NothingToShow({
  syncing,
  syncFailed,
  emptyState,
}: Pick<MessageTimelineProps, 'emptyState' | 'syncFailed' | 'syncing'>) {
  const { formatMessage } = useAppIntl();
  return (
    <div className="flex flex-1 flex-col overflow-y-auto">
      {syncFailed ? (
        <EmptyState icon={<CloudAlert />}>{formatMessage(MESSAGES.noMessagesYet)}</EmptyState>
      ) : syncing ? (
        <EmptyState icon={<Spinner />}>{formatMessage(MESSAGES.catchingUp)}</EmptyState>
      ) : (
        emptyState
      )}
    </div>
  );
}
