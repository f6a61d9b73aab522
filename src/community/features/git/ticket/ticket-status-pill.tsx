import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import type { TicketStatusName } from '../model/ticket-status.ts';

const MESSAGES = messageDescriptorMap({
  open: { id: 'projectsView.status.open', defaultMessage: 'open' },
  merged: { id: 'projectsView.status.merged', defaultMessage: 'merged' },
  resolved: { id: 'projectsView.status.resolved', defaultMessage: 'resolved' },
  closed: { id: 'projectsView.status.closed', defaultMessage: 'closed' },
  draft: { id: 'projectsView.status.draft', defaultMessage: 'draft' },
});
const TONES: Readonly<Record<TicketStatusName, string>> = {
  open: 'text-success',
  merged: 'text-primary',
  resolved: 'text-primary',
  closed: 'text-destructive',
  draft: 'text-muted-foreground',
};

export function TicketStatusPill({ status }: { readonly status: TicketStatusName }) {
  const { formatMessage } = useAppIntl();
  return (
    <Pill>
      <span className={cn('whitespace-nowrap', TONES[status])}>{formatMessage(MESSAGES[status])}</span>
    </Pill>
  );
}
