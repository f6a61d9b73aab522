import { Reply } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsMediaHeld, useIsMediaRevealed } from '#src/media/hold/media-hold.ts';
import type { ReplyTarget } from '#src/chat/timeline/fold/types.ts';
import { rememberCopiedQuote } from '../../timeline/list/quotes/remembered-quote.ts';
import { QuoteText, ReplyPreviewText } from '../../timeline/message/reply-line.tsx';
import { PreviewAuthor, PreviewBar } from './preview-bar.tsx';

const MESSAGES = messageDescriptorMap({
  replyingTo: { id: 'chatComposer.replyingTo', defaultMessage: 'Replying to' },
  cancel: { id: 'chatComposer.cancelReply', defaultMessage: 'Cancel reply' },
});

export interface ReplyPreviewBarProps {
  readonly event: ReplyTarget;
  readonly onCancel?: (() => void) | undefined;
  readonly onJump?: ((id: string) => void) | undefined;
}

/** Shows the message, or the part of it, that is being replied to. */
export function ReplyPreviewBar({ event, onCancel, onJump }: ReplyPreviewBarProps) {
  const { formatMessage } = useAppIntl();
  const { content, id, pubkey, replyQuote, tags } = event;
  const isHeld = useIsMediaHeld(pubkey);
  const isRevealed = useIsMediaRevealed(id);
  const jump = () => {
    rememberCopiedQuote(replyQuote);
    onJump?.(id);
  };
  return (
    <PreviewBar icon={Reply} onOpen={onJump && jump} removeLabel={formatMessage(MESSAGES.cancel)} onRemove={onCancel}>
      <span className="flex-none max-sm:sr-only">{formatMessage(MESSAGES.replyingTo)}</span>
      <PreviewAuthor pubkey={pubkey} />
      {replyQuote ? (
        <span className="truncate border-s-2 border-input ps-2">
          <QuoteText oneLine text={replyQuote.text} />
        </span>
      ) : (
        <span className="truncate">
          {/* A deleted message has no text. The preview would show it as a file. */}
          {content && <ReplyPreviewText content={content} tags={isHeld && !isRevealed ? [] : tags} />}
        </span>
      )}
    </PreviewBar>
  );
}
