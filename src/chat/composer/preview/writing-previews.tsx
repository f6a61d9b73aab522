import type { QuoteEmbed } from '../quoted-references.ts';
import type { ChatWriting } from '../types.ts';
import { QuotePreviewBar } from './quote-preview-bar.tsx';
import { ReplyPreviewBar, type ReplyPreviewBarProps } from './reply-preview-bar.tsx';

export interface WritingPreviewsProps extends Pick<ReplyPreviewBarProps, 'onCancel' | 'onJump'> {
  readonly quotes: readonly QuoteEmbed[];
  readonly replyTo: ChatWriting['replyTo'];
  /** The reference is only to be a link. */
  readonly onRemoveQuote: (value: string) => void;
}

/** Above the box: what the message answers, and the events that it quotes. */
export function WritingPreviews({ quotes, replyTo, onRemoveQuote, ...reply }: WritingPreviewsProps) {
  const byReference = new Map(quotes.map((quote) => [quote.value, quote]));
  return (
    <>
      {replyTo && <ReplyPreviewBar event={replyTo} {...reply} />}
      {byReference.size > 0 && (
        <div className="max-h-40 overflow-y-auto">
          {Array.from(byReference, ([value, quote]) => (
            <QuotePreviewBar key={value} quote={quote} onRemove={() => onRemoveQuote(value)} />
          ))}
        </div>
      )}
    </>
  );
}
