import type { ReactNode } from 'react';
import type { GitWorkItem } from '#src/core/nostr/git-tickets.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import type { GitActivity } from '../model/git-activities.ts';
import { gitStatusName } from '../model/ticket-status.ts';
import { CiRunsEntry } from './ci-runs-entry.tsx';
import { GitRow } from './git-row.tsx';
import { GIT_TEXTS } from './git-texts.ts';
import type { ActivityGroup } from './group-activities.ts';
import { markdownToPlainSummary } from './markdown-to-plain-summary.ts';
import { TicketIcon } from './ticket-icon.tsx';
import { useOpenTicket } from './use-open-ticket.ts';

const MESSAGES = messageDescriptorMap({
  more: { id: 'gitTimeline.more', defaultMessage: 'more' },
  opened: {
    id: 'gitTimeline.opened',
    defaultMessage:
      '{type, select, issue {{count, plural, =1 {opened an issue in {repository}} other {opened # issues in {repository}}}} other {{count, plural, =1 {opened a pull request in {repository}} other {opened # pull requests in {repository}}}}}',
  },
  onTicket: { id: 'gitTimeline.onTicket', defaultMessage: 'on {subject}' },
  statusChanged: {
    id: 'gitTimeline.statusChanged',
    defaultMessage:
      '{actor} {status, select, closed {closed} merged {merged} resolved {resolved} draft {marked as draft} other {reopened}} {subject}',
  },
  statusChangeCount: {
    id: 'gitTimeline.statusChangeCount',
    defaultMessage: '{count, plural, one {# status change} other {# status changes}}',
  },
});

type Of<Type extends GitActivity['type']> = Extract<GitActivity, { readonly type: Type }>;
const allOf = <Type extends GitActivity['type']>(group: ActivityGroup, type: Type): Of<Type>[] =>
  group.filter((activity): activity is Of<Type> => activity.type === type);

/** Repository activity between the messages of a channel. */
export function GitTimelineEntry({ group }: { readonly group: ActivityGroup }) {
  switch (group[0].type) {
    case 'ci-run':
      return <CiRunsEntry runs={allOf(group, 'ci-run').map(({ run }) => run)} />;
    case 'status-change':
      return <StatusEntry changes={allOf(group, 'status-change')} />;
    case 'comment':
      return <CommentsEntry comments={allOf(group, 'comment')} />;
    case 'ticket-opened':
      return <OpenedEntry opened={allOf(group, 'ticket-opened')} />;
  }
}

function OpenedEntry({ opened }: { readonly opened: readonly Of<'ticket-opened'>[] }) {
  const openTicket = useOpenTicket();
  const [first] = opened;
  if (!first) return null;
  const { repository, ticket } = first;
  const values = { type: ticket.type, count: opened.length, repository: repository.identifier };
  return (
    <AuthoredRow author={ticket.author} does={<AppMessage {...MESSAGES.opened} values={values} />}>
      {opened.map((one) => (
        <button
          key={one.ticket.id}
          type="button"
          className="flex max-w-full items-center gap-1.5 text-start font-medium hover:underline touch:min-h-9"
          onClick={() => openTicket(one.ticket.id)}
        >
          <TicketIcon type={one.ticket.type} className="text-muted-foreground" />
          <span dir="auto" className="line-clamp-2 min-w-0 wrap-anywhere">
            {one.ticket.subject}
          </span>
        </button>
      ))}
      {opened.length === 1 && <Summary ticket={ticket} text={ticket.content} />}
    </AuthoredRow>
  );
}

function CommentsEntry({ comments }: { readonly comments: readonly Of<'comment'>[] }) {
  const openTicket = useOpenTicket();
  const [first] = comments;
  if (!first) return null;
  const { ticket } = first;
  const subject = (
    <button type="button" className="line-clamp-2 text-start hover:underline" onClick={() => openTicket(ticket.id)}>
      <AppMessage {...MESSAGES.onTicket} values={{ subject: ticket.subject }} />
    </button>
  );
  return comments.map(({ comment }, index) => {
    const summary = <Summary ticket={ticket} text={comment.content} />;
    const goesOn = comments[index - 1]?.comment.author === comment.author;
    return goesOn ? (
      <div key={comment.id} className="pe-6 ps-16 pb-0.5 swipes:ps-15">
        {summary}
      </div>
    ) : (
      <AuthoredRow key={comment.id} author={comment.author} does={subject}>
        {summary}
      </AuthoredRow>
    );
  });
}

/** Shows only the latest of several status changes. */
function StatusEntry({ changes }: { readonly changes: readonly Of<'status-change'>[] }) {
  const { formatMessage } = useAppIntl();
  const openTicket = useOpenTicket();
  const last = changes.at(-1);
  if (!last) return null;
  const { status, ticket } = last;
  const { subject } = ticket;
  return (
    <GitRow
      icon={<TicketIcon type={ticket.type} />}
      tip={formatMessage(GIT_TEXTS.openTicket, { subject })}
      onClick={() => openTicket(ticket.id)}
    >
      <AppMessage
        {...MESSAGES.statusChanged}
        values={{
          actor: <UserName pubkey={status.author} />,
          status: gitStatusName(status.kind, ticket.kind),
          subject: (
            <span dir="auto" className="font-medium text-foreground">
              {subject}
            </span>
          ),
        }}
      />
      {changes.length > 1 && <> · {formatMessage(MESSAGES.statusChangeCount, { count: changes.length })}</>}
    </GitRow>
  );
}

/** The beginning of a text; the ticket shows all of it. */
function Summary({ text, ticket }: { readonly text: string; readonly ticket: GitWorkItem }) {
  const { formatMessage } = useAppIntl();
  const openTicket = useOpenTicket();
  const summary = markdownToPlainSummary(text);
  if (!summary.text) return null;
  return (
    <button
      type="button"
      dir="auto"
      className="line-clamp-2 max-w-176 text-start wrap-anywhere"
      onClick={() => openTicket(ticket.id)}
    >
      {summary.text}
      {summary.truncated && (
        <span className="ms-1 text-muted-foreground underline">{formatMessage(MESSAGES.more)}</span>
      )}
    </button>
  );
}

interface AuthoredRowProps {
  readonly author: string;
  readonly does: ReactNode;
  readonly children: ReactNode;
}

/** An activity with an author, laid out like a message. */
const AuthoredRow = ({ author, children, does }: AuthoredRowProps) => (
  <div className="mt-3 grid grid-cols-[2.25rem_minmax(0,1fr)] gap-x-3 py-0.5 pe-6 ps-4 text-base touch:text-[1rem] swipes:px-3">
    <PersonAvatar pubkey={author} className="size-9" />
    <div className="grid min-w-0 justify-items-start gap-0.5">
      <p className="text-sm text-muted-foreground wrap-anywhere">
        <span className="me-0.5 font-semibold text-foreground">
          <UserName pubkey={author} />
        </span>{' '}
        {does}
      </p>
      {children}
    </div>
  </div>
);
