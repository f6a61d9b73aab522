import { Check, Link2 } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import type { Rumor } from '#src/core/contracts/events.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { useCopyEventLink } from './use-copy-event-link.ts';

const BY = messageDescriptor({ id: 'sharedCard.by', defaultMessage: 'by {name}' });

export interface SharedCardProps {
  readonly event: Rumor;
  readonly title: string;
  /** What kind of thing it is, or that the person has it already. */
  readonly tag: string;
  readonly description?: string | undefined;
  /** Who made it first. */
  readonly author: string;
  readonly copyLabel: string;
  /** A picture of it. */
  readonly children: ReactNode;
  readonly actions: ReactNode;
}

/** Something that somebody has shared, always of one height, so that a conversation stands still while it loads. */
export function SharedCard({ event, title, tag, description, author, copyLabel, children, actions }: SharedCardProps) {
  const { formatMessage } = useAppIntl();
  const name = useDisplayName(author, useAuthor(author).data?.metadata);
  const [isCopied, setIsCopied] = useState(false);
  const copyLink = useCopyEventLink()(event);
  return (
    <article
      aria-label={title}
      className="flex h-full flex-col overflow-hidden rounded-lg border border-line bg-card text-ui"
    >
      <div className="relative h-20 flex-none overflow-hidden">{children}</div>
      <div className="flex min-h-0 flex-1 flex-col p-3">
        <p className="flex items-center gap-2">
          <span className="min-w-0 flex-1 truncate font-semibold">{title}</span>
          <span className="cut flex-none bg-wash-2 px-1.5 text-2xs font-medium [--cut:var(--cut-sm)]">{tag}</span>
        </p>
        <p className="truncate text-sm text-muted-foreground">
          {formatMessage(BY, { name: <UserName pubkey={author} name={name} /> })}
        </p>
        <p className="truncate text-sm">{description}</p>
        <div className="mt-auto flex items-center gap-1">
          {actions}
          {copyLink && (
            <IconButton
              label={copyLabel}
              onClick={() => void copyLink().then(setIsCopied)}
              onBlur={() => setIsCopied(false)}
            >
              {isCopied ? <Check /> : <Link2 />}
            </IconButton>
          )}
        </div>
      </div>
    </article>
  );
}
