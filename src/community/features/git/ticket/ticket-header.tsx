import { ExternalLink } from 'lucide-react';
import type { GitStatusKind } from '#src/core/nostr/git-kinds.ts';
import { displayHost } from '#src/core/urls/sanitize-url.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { useRun } from '#src/shell/ui/use-run.ts';
import { repositoryTicketWebUrl } from '#src/chat/render/cards/kinds/repository.ts';
import { isSettled, STATUS_KINDS, type TicketStatusName } from '../model/ticket-status.ts';
import type { TicketView } from '../model/ticket-view.ts';
import { GIT_TEXTS } from '../timeline/git-texts.ts';
import { TicketIcon } from '../timeline/ticket-icon.tsx';
import { TicketStatusPill } from './ticket-status-pill.tsx';

const MESSAGES = messageDescriptorMap({
  inRepository: { id: 'gitTimeline.ticketInRepository', defaultMessage: '{type} · {repository}' },
  updateFailed: { id: 'gitTimeline.status.updateFailed', defaultMessage: "Couldn't update status" },
});
const ACTIONS = messageDescriptorMap({
  reopen: { id: 'gitTimeline.status.reopen', defaultMessage: 'Reopen' },
  markOpen: { id: 'gitTimeline.status.markOpen', defaultMessage: 'Mark open' },
  markResolved: { id: 'gitTimeline.status.markResolved', defaultMessage: 'Mark resolved' },
  markMerged: { id: 'gitTimeline.status.markMerged', defaultMessage: 'Mark merged' },
  markDraft: { id: 'gitTimeline.status.markDraft', defaultMessage: 'Mark draft' },
  close: { id: 'gitTimeline.status.close', defaultMessage: 'Close' },
});

export interface TicketHeaderProps {
  readonly view: TicketView;
  /** Only given to users who may change the status. */
  readonly onSetStatus: ((kind: GitStatusKind) => Promise<void>) | undefined;
}

/** A ticket's subject and status. */
export function TicketHeader({ onSetStatus, view }: TicketHeaderProps) {
  const { formatMessage } = useAppIntl();
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.updateFailed));
  const { repository, status, ticket } = view;
  const { type } = ticket;
  const url = repositoryTicketWebUrl({
    ...ticket,
    repositoryAddress: { ...repository, relay: ticket.repositoryAddresses[0]?.relayHint },
  });
  const typeName = formatMessage(type === 'issue' ? GIT_TEXTS.issue : GIT_TEXTS.pullRequest);
  return (
    <div className="grid gap-2 px-4 pt-4">
      <p className="flex items-center gap-1.5 text-sm text-muted-foreground">
        <TicketIcon type={type} />
        <span className="min-w-0 truncate">
          {formatMessage(MESSAGES.inRepository, { type: typeName, repository: repository.identifier })}
        </span>
      </p>
      <h3 dir="auto" className="line-clamp-6 text-lg font-semibold wrap-anywhere">
        {ticket.subject}
      </h3>
      <div className="flex flex-wrap items-center gap-2 text-sm">
        <TicketStatusPill status={status} />
        {url && (
          <a
            href={url}
            target="_blank"
            rel="noopener noreferrer"
            className="flex items-center gap-1 text-muted-foreground hover:text-foreground hover:underline touch:min-h-9"
          >
            {displayHost(url)}
            <ExternalLink aria-hidden className="size-3.5" />
          </a>
        )}
      </div>
      {onSetStatus && (
        <div className="flex flex-wrap gap-2">
          {ticketStatusActions(status, type).map(({ kind, label }) => (
            <Button key={kind} size="small" disabled={isRunning} onClick={() => void run(() => onSetStatus(kind))}>
              {formatMessage(label)}
            </Button>
          ))}
        </div>
      )}
      {error && <ErrorLine>{error}</ErrorLine>}
    </div>
  );
}

interface StatusAction {
  readonly kind: GitStatusKind;
  readonly label: MessageDescriptor;
}

/** The status changes that are available from the current status. */
function ticketStatusActions(status: TicketStatusName, type: TicketView['ticket']['type']): StatusAction[] {
  if (isSettled(status)) return [{ kind: STATUS_KINDS.open, label: ACTIONS.reopen }];
  const isIssue = type === 'issue';
  return [
    ...(status === 'draft' ? [{ kind: STATUS_KINDS.open, label: ACTIONS.markOpen }] : []),
    { kind: STATUS_KINDS.applied, label: isIssue ? ACTIONS.markResolved : ACTIONS.markMerged },
    ...(status === 'open' && !isIssue ? [{ kind: STATUS_KINDS.draft, label: ACTIONS.markDraft }] : []),
    { kind: STATUS_KINDS.closed, label: ACTIONS.close },
  ];
}
