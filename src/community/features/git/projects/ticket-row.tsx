import { MessageSquare } from 'lucide-react';
import { formatRelativeAge } from '#src/core/age-format.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import type { TicketView } from '../model/ticket-view.ts';
import { TicketStatusPill } from '../ticket/ticket-status-pill.tsx';
import { TicketIcon } from '../timeline/ticket-icon.tsx';

const MESSAGES = messageDescriptorMap({
  updatedAgo: { id: 'projectsView.updatedAgo', defaultMessage: 'updated {time}' },
  openedAgo: { id: 'projectsView.openedAgo', defaultMessage: 'Opened {time}' },
  byAuthor: { id: 'projectsView.byAuthor', defaultMessage: 'by {name}' },
});
const MAX_LABELS = 3;
/** For lists that render only the rows near the visible area. */
export const TICKET_ROW_HEIGHT = '3.75rem';

export interface TicketRowProps {
  readonly view: TicketView;
  readonly repository: string | undefined;
  readonly onOpen: (id: EventId) => void;
  readonly onChooseLabel: (label: string) => void;
}

/** A ticket in a list, with its status. */
export function TicketRow({ onChooseLabel, onOpen, repository, view }: TicketRowProps) {
  const { formatMessage } = useAppIntl();
  const { comments, status, ticket, updatedAt } = view;
  const { author, createdAt, labels, subject, type } = ticket;
  const now = nowSeconds();
  const openedAgo = formatRelativeAge(createdAt, now);
  const isUpdated = updatedAt > createdAt;
  return (
    <li className="relative flex min-h-15 items-start gap-3 rounded-sm px-2 py-2 hover:bg-wash">
      <TicketIcon type={type} className="mt-0.5 text-muted-foreground" />
      <div className="min-w-0 flex-1">
        {/* Clicks anywhere on the row open the ticket, except on its labels. */}
        <button
          type="button"
          dir="auto"
          className="line-clamp-2 w-full text-start font-medium wrap-anywhere after:absolute after:inset-0"
          onClick={() => onOpen(ticket.id)}
        >
          {subject}
        </button>
        <div className="flex flex-wrap items-center gap-x-1.5 text-sm text-muted-foreground">
          <span className="wrap-anywhere">
            {repository && `${repository} · `}
            <span data-tip={isUpdated ? formatMessage(MESSAGES.openedAgo, { time: openedAgo }) : undefined}>
              {isUpdated ? formatMessage(MESSAGES.updatedAgo, { time: formatRelativeAge(updatedAt, now) }) : openedAgo}
            </span>
            {' · '}
            <AppMessage {...MESSAGES.byAuthor} values={{ name: <UserName pubkey={author} /> }} />
          </span>
          {labels.slice(0, MAX_LABELS).map((label) => (
            <button
              key={label}
              type="button"
              className="pill relative max-w-40 truncate hover:text-foreground touch:min-h-8"
              onClick={() => onChooseLabel(label)}
            >
              {label}
            </button>
          ))}
          {labels.length > MAX_LABELS && <span className="num">+{labels.length - MAX_LABELS}</span>}
        </div>
      </div>
      <div className="flex flex-none items-center gap-2 text-sm text-muted-foreground">
        {comments.length > 0 && (
          <span className="num flex items-center gap-1">
            <MessageSquare aria-hidden className="size-3.5" />
            {comments.length}
          </span>
        )}
        <TicketStatusPill status={status} />
      </div>
    </li>
  );
}
