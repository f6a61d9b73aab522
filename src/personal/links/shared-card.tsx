import { Check, Link2 } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import type { Rumor } from '#src/core/contracts/events.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Link, useLocation } from '#src/shell/routes/router.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { AvatarInitial } from '#src/shell/ui/people/avatar-initial.tsx';
import { getAvatarShape } from '#src/shell/ui/people/avatar-shape.ts';
import { Avatar, AvatarFallback, AvatarImage } from '#src/shell/ui/people/avatar.tsx';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { ProfilePreviewCard } from '#src/shell/ui/people/profile-preview-card.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { useCopyEventLink } from './use-copy-event-link.ts';
import { useEventNaddr } from './use-event-naddr.ts';

const BY = messageDescriptor({ id: 'sharedCard.by', defaultMessage: 'by {name}' });

export interface SharedCardProps {
  readonly event: Rumor;
  readonly title: string;
  /** Before the title. */
  readonly icon?: ReactNode;
  /** Its type, or that the user already has it. */
  readonly tag: string;
  readonly description?: string | undefined;
  /** The original author. */
  readonly author: string;
  readonly copyLabel: string;
  /** A preview. */
  readonly children: ReactNode;
  readonly actions: ReactNode;
}

/**
 * A card for something that a user has shared. All cards have the same height, so that the conversation doesn't move
 * while they load.
 */
export function SharedCard(props: SharedCardProps) {
  const { event, title, icon, tag, description, author, copyLabel, children, actions } = props;
  const { formatMessage } = useAppIntl();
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
          {icon}
          <CardTitle event={event} title={title} />
          <span className="cut ms-auto flex-none bg-wash-2 px-1.5 text-2xs font-medium [--cut:var(--cut-sm)]">
            {tag}
          </span>
        </p>
        <p className="truncate text-sm text-muted-foreground">
          {formatMessage(BY, { name: <Maker key="name" pubkey={author} /> })}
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

/** Links to the page with the full view, except on that page. */
function CardTitle({ event, title }: Pick<SharedCardProps, 'event' | 'title'>) {
  const { pathname } = useLocation();
  const naddr = useEventNaddr()(event);
  const classes = 'min-w-0 truncate font-semibold';
  if (!naddr || pathname.startsWith('/naddr1')) return <span className={classes}>{title}</span>;
  return (
    <Link to={`/${naddr}`} className={`${classes} underline-offset-3 hover:underline`}>
      {title}
    </Link>
  );
}

function Maker({ pubkey }: { readonly pubkey: string }) {
  const { data } = useAuthor(pubkey);
  const name = useDisplayName(pubkey, data?.metadata);
  return (
    <ProfilePreviewCard pubkey={pubkey}>
      <button type="button" className="underline-offset-3 hover:underline">
        <Avatar shape={getAvatarShape(data?.metadata)} className="me-1 size-4 align-text-bottom" aria-hidden>
          <AvatarImage pubkey={pubkey} src={data?.metadata?.picture} imeta={data?.imeta?.picture} />
          <AvatarFallback>
            <AvatarInitial name={name} pubkey={pubkey} />
          </AvatarFallback>
        </Avatar>
        <UserName pubkey={pubkey} name={name} />
      </button>
    </ProfilePreviewCard>
  );
}
