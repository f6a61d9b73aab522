import type { MouseEvent } from 'react';
import { CALENDAR_DATE_KIND, CALENDAR_TIME_KIND, POLL_KIND } from '#src/community/protocol/kinds.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { ChatContent } from './chat-content.tsx';
import { announceCommandClick } from './command-clicks.ts';
import { parseCommandRun, type CommandRun } from './command-run.ts';
import { isMeAction, meActionText } from './me-action.ts';
import type { DisplayIdentity } from './types.ts';

export interface MessageBodyProps {
  readonly message: TimelineMessage;
  readonly identityOverride: DisplayIdentity | undefined;
  readonly everyoneMention: boolean;
  /** A word that was searched for. */
  readonly highlight: string | undefined;
  /** Commands that are run by their name alone. */
  readonly knownCommands: ReadonlySet<string> | undefined;
}

/** What a message says, in the form that its kind and its first words ask for. */
export function MessageBody({ message, identityOverride, everyoneMention, highlight, knownCommands }: MessageBodyProps) {
  const { kind, pubkey, content, tags } = message;
  const text = <ChatContent event={message} highlight={highlight} everyoneMention={everyoneMention} />;
  if (kind === POLL_KIND) return text;
  // Its content is the long description, which belongs on the event's card.
  if (kind === CALENDAR_DATE_KIND || kind === CALENDAR_TIME_KIND) return null;

  const author = identityOverride?.name ?? <UserName pubkey={pubkey} />;
  const run = parseCommandRun(content, tags, knownCommands);
  if (run) {
    return (
      <p className="text-muted-foreground italic">
        {author} ran <CommandButton name={run.name} />
        {run.bot && (
          <>
            {' '}
            with <UserName pubkey={run.bot} />
          </>
        )}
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

/** Puts the command into the composer, to be run again. */
function CommandButton({ name }: Pick<CommandRun, 'name'>) {
  const announce = (event: MouseEvent) => {
    event.stopPropagation();
    announceCommandClick(name);
  };
  return (
    <button type="button" onClick={announce} className="rounded-xs bg-wash-2 px-1 font-mono text-sm not-italic hover:bg-wash-3">
      /{name}
    </button>
  );
}
