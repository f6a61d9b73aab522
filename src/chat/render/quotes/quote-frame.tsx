// Parts that all cards of quoted events share.
import { Check, Copy, RotateCw } from 'lucide-react';
import type { CSSProperties, MouseEvent, ReactNode } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { QUOTE_SKIP } from '#src/chat/timeline/dom-attributes.ts';
import type { CardPlace } from './card-place.ts';
import { useCopyWithToast } from './use-copy-with-toast.ts';

const MESSAGES = messageDescriptorMap({
  copyEventId: { id: 'embeddedNote.copyEventId', defaultMessage: 'Copy event ID' },
  copiedEventId: { id: 'embeddedNote.copiedEventId', defaultMessage: 'Copied event ID' },
  copyEventIdFailed: { id: 'embeddedNote.copyEventIdFailed', defaultMessage: "Couldn't copy event ID" },
  elsewhere: { id: 'embeddedNote.elsewhere', defaultMessage: "This event isn't on your relays." },
  askOthers: { id: 'embeddedNote.askOthers', defaultMessage: 'Ask others' },
  askOthersHint: {
    id: 'embeddedNote.askOthersHint',
    defaultMessage: 'Whoever runs the relay that the link names sees your address.',
  },
  loadFailed: { id: 'embeddedNote.loadFailed', defaultMessage: "Couldn't load event {id}…" },
});

const SHOWN_ID_CHARS = 12;

interface QuoteFrameProps {
  readonly children: ReactNode;
  readonly className?: string;
  readonly style?: CSSProperties | undefined;
}

/** Keeps clicks inside the card from reaching the message. */
export const QuoteFrame = ({ children, className, style }: QuoteFrameProps) => (
  // eslint-disable-next-line jsx-a11y/no-static-element-interactions, jsx-a11y/click-events-have-key-events -- it only keeps clicks to itself
  <div
    {...{ [QUOTE_SKIP]: '' }}
    className={cn(
      'my-1 w-full max-w-md rounded-lg border border-line bg-card px-3 py-2.5 text-ui whitespace-normal',
      className,
    )}
    style={style}
    onClick={keepInside}
  >
    {children}
  </div>
);

const keepInside = (event: MouseEvent): void => event.stopPropagation();

export const EventCardSkeleton = ({ className, style }: CardPlace) => (
  <QuoteFrame className={cn('grid content-start gap-2.5', className)} style={style}>
    <div className="flex items-center gap-2">
      <Skeleton className="size-5 rounded-full" />
      <Skeleton className="h-3 w-28" />
      <Skeleton className="h-3 w-8" />
    </div>
    <Skeleton className="h-3 w-full" />
    <Skeleton className="h-3 w-3/5" />
  </QuoteFrame>
);

interface EventLoadFailedCardProps {
  /** The event's identifier in the link. */
  readonly label: string;
  readonly nip19Id?: string | undefined;
  readonly retrying: boolean;
  readonly onRetry: () => void;
}

export function EventLoadFailedCard({ label, nip19Id, retrying, onRetry }: EventLoadFailedCardProps) {
  const { formatMessage } = useAppIntl();
  return (
    <QuoteFrame className="flex items-center gap-1 text-muted-foreground">
      <span className="min-w-0 flex-1 wrap-anywhere">
        {formatMessage(MESSAGES.loadFailed, { id: label.slice(0, SHOWN_ID_CHARS) })}
      </span>
      <IconButton label={formatMessage(COMMON_MESSAGES.retry)} disabled={retrying} onClick={onRetry}>
        <RotateCw className={cn('size-4', retrying && 'animate-spin')} />
      </IconButton>
      {nip19Id && <CopyEventIdButton uri={`nostr:${nip19Id}`} />}
    </QuoteFrame>
  );
}

/** Shown if the event may be on a relay that the user has never connected to. */
export function EventElsewhereCard({ onAsk }: { readonly onAsk: () => void }) {
  const { formatMessage } = useAppIntl();
  return (
    <QuoteFrame className="flex items-center gap-2 text-muted-foreground">
      <span className="min-w-0 flex-1">{formatMessage(MESSAGES.elsewhere)}</span>
      <Button size="small" data-tip={formatMessage(MESSAGES.askOthersHint)} onClick={onAsk}>
        {formatMessage(MESSAGES.askOthers)}
      </Button>
    </QuoteFrame>
  );
}

export function CopyEventIdButton({ uri }: { readonly uri: string }) {
  const { formatMessage } = useAppIntl();
  const { isCopied, copy } = useCopyWithToast(uri, {
    copied: MESSAGES.copiedEventId,
    failed: MESSAGES.copyEventIdFailed,
  });
  const Icon = isCopied ? Check : Copy;
  return (
    <IconButton label={formatMessage(MESSAGES.copyEventId)} onClick={copy}>
      <Icon className="size-4" />
    </IconButton>
  );
}
