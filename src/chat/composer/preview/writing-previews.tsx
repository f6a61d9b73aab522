import type { QuoteEmbed } from '../quoted-references.ts';
import type { ChatWriting } from '../types.ts';
import { QuotePreviewBar } from './quote-preview-bar.tsx';
import { ReplyPreviewBar, type ReplyPreviewBarProps } from './reply-preview-bar.tsx';

export interface WritingPreviewsProps extends Pick<ReplyPreviewBarProps, 'onCancel' | 'onJump'> {
  readonly quotes: readonly QuoteEmbed[];
  readonly replyTo: ChatWriting['replyTo'];
  /** Turns the reference into a plain link. */
  readonly onRemoveQuote: (value: string) => void;
}

/** Shows the message being replied to and the quoted events above the text box. */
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
