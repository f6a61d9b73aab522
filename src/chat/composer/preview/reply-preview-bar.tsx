import { Reply, X } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/icon-button.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import type { ReplyTarget } from '#src/chat/timeline/fold/types.ts';
import { rememberCopiedQuote } from '../../timeline/list/quotes/remembered-quote.ts';
import { PersonFace } from '../../timeline/message/person-face.tsx';
import { QuoteText, ReplyPreviewText } from '../../timeline/message/reply-line.tsx';

const MESSAGES = messageDescriptorMap({
  replyingTo: { id: 'chatComposer.replyingTo', defaultMessage: 'Replying to' },
  cancel: { id: 'chatComposer.cancelReply', defaultMessage: 'Cancel reply' },
});

export interface ReplyPreviewBarProps {
  readonly event: ReplyTarget & { readonly content: string };
  readonly onCancel?: (() => void) | undefined;
  readonly onJump?: ((id: string) => void) | undefined;
}

/** Tells which message is being answered. */
export function ReplyPreviewBar({ event, onCancel, onJump }: ReplyPreviewBarProps) {
  const { formatMessage } = useAppIntl();
  const { content, id, pubkey, replyQuote, tags } = event;
  const jump = () => {
    rememberCopiedQuote(replyQuote);
    onJump?.(id);
  };
  return (
    <div className="flex animate-enter items-center gap-1 pl-2 text-sm text-muted-foreground">
      <button
        type="button"
        disabled={!onJump}
        // The text box keeps the focus.
        onMouseDown={(press) => press.preventDefault()}
        onClick={jump}
        className="flex min-w-0 flex-1 items-center gap-1.5 py-1 text-left"
      >
        <Reply className="size-4" />
        <span className="flex-none max-sm:sr-only">{formatMessage(MESSAGES.replyingTo)}</span>
        <PersonFace pubkey={pubkey} className="size-5" />
        <span className="max-w-[45%] flex-none truncate font-semibold text-foreground">
          <UserName pubkey={pubkey} />
        </span>
        <span className="truncate">
          {replyQuote ? (
            <QuoteText oneLine text={replyQuote.text} />
          ) : (
            <ReplyPreviewText content={content} tags={tags} />
          )}
        </span>
      </button>
      {onCancel && (
        <IconButton label={formatMessage(MESSAGES.cancel)} onClick={onCancel}>
          <X className="size-4" />
        </IconButton>
      )}
    </div>
  );
}
