'use no memo';

import { type MouseEvent, type ReactNode } from 'react';
import { GIT_ISSUE_KIND, GIT_PATCH_KIND } from '#src/core/nostr/git-kinds.ts';
import { CALENDAR_DATE_KIND, CALENDAR_TIME_KIND, POLL_KIND } from '#src/core/nostr/kinds.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { ChatContent } from '#src/chat/render/content/chat-content.tsx';
import { rememberCardHeight, shownCardHeight } from '#src/chat/render/quotes/card-place.ts';
import { announceCommandClick } from './command-clicks.ts';
import { parseCommandRun, type CommandRun } from './command-run.ts';
import { isMeAction, meActionText } from './me-action.ts';
import type { ChatMessageProps } from './types.ts';

const MESSAGES = messageDescriptorMap({
  ran: { id: 'messageBody.ran', defaultMessage: '{name} ran {command}' },
  ranWithBot: { id: 'messageBody.ranWithBot', defaultMessage: '{name} ran {command} with {bot}' },
});

const PollView = lazyPart('page', async () => (await import('#src/chat/render/cards/poll-view.tsx')).PollView);
const CalendarEventCard = lazyPart(
  'page',
  async () => (await import('#src/chat/render/cards/calendar/calendar-event-card.tsx')).CalendarEventCard,
);

/** The body of a message. Its kind and its first words determine how it is rendered. */
export function MessageBody(props: ChatMessageProps) {
  const { calendar, event: message, identityOverride, everyoneMention = false, highlight, knownCommands } = props;
  const { kind, pubkey, content, tags } = message;
  const text = (
    <ChatContent
      event={message}
      highlight={highlight}
      everyoneMention={everyoneMention}
      documentMarkdown={kind === GIT_ISSUE_KIND || kind === GIT_PATCH_KIND}
    />
  );
  if (kind === POLL_KIND) return <Poll {...props}>{text}</Poll>;
  // A calendar event's content is its long description, which the event's card shows.
  if (kind === CALENDAR_DATE_KIND || kind === CALENDAR_TIME_KIND) {
    return (
      calendar && (
        <SeldomPart place={<div className="my-1" style={{ height: shownCardHeight(message.id) ?? '8.25rem' }} />}>
          <div ref={rememberCardHeight(message.id)}>
            <CalendarEventCard calendar={calendar} />
          </div>
        </SeldomPart>
      )
    );
  }

  const author = <bdi>{identityOverride?.name ?? <UserName pubkey={pubkey} />}</bdi>;
  const run = parseCommandRun(content, tags, knownCommands);
  if (run) {
    return (
      <p className="text-muted-foreground italic">
        <AppMessage
          {...(run.bot ? MESSAGES.ranWithBot : MESSAGES.ran)}
          values={{
            name: author,
            command: <CommandButton name={run.name} />,
            bot: run.bot && (
              <bdi>
                <UserName pubkey={run.bot} />
              </bdi>
            ),
          }}
        />
      </p>
    );
  }
  if (!isMeAction(message)) return text;
  return (
    <div className="italic">
      {author}{' '}
      <ChatContent event={message} contentOverride={meActionText(message)} noMentionAtPrefix className="inline" />
    </div>
  );
}

/** A poll: the question and its options. */
const Poll = ({ canWrite = false, children, event, poll }: ChatMessageProps & { readonly children: ReactNode }) => (
  <>
    {children}
    {poll && (
      <SeldomPart place={<PollPlace event={event} />}>
        <PollView event={event} tally={poll.tally} canVote={canWrite} onVote={(optionIds) => poll.vote(optionIds)} />
      </SeldomPart>
    )}
  </>
);

/** A placeholder with one row per option and the height of the rest. */
const PollPlace = ({ event }: Pick<ChatMessageProps, 'event'>) => (
  <div className="mt-1 pb-22.5 touch:pb-26.5">
    {event.tags
      .slice(0, 50)
      .map(([name], index) => name === 'option' && <div key={index} className="h-8 touch:h-11" />)}
  </div>
);

/** Inserts the command into the composer, so that the user can run it again. */
function CommandButton({ name }: Pick<CommandRun, 'name'>) {
  const announce = (event: MouseEvent) => {
    event.stopPropagation();
    announceCommandClick(name);
  };
  return (
    <button
      type="button"
      onClick={announce}
      className="rounded-xs bg-wash-2 px-1 font-mono text-sm not-italic hover:bg-wash-3"
    >
      /{name}
    </button>
  );
}
