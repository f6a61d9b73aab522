import { Quote } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ReplyPreviewText } from '../../timeline/message/reply-line.tsx';
import type { QuoteEmbed } from '../quoted-references.ts';
import { PreviewAuthor, PreviewBar } from './preview-bar.tsx';
import { useQuotedEvent } from './use-quoted-event.ts';

const MESSAGES = messageDescriptorMap({
  quoting: { id: 'chatComposer.quoting', defaultMessage: 'Quoting' },
  loading: { id: 'chatComposer.loadingQuote', defaultMessage: 'Loading quoted post…' },
  unavailable: { id: 'chatComposer.quoteUnavailable', defaultMessage: 'Quoted post unavailable' },
  remove: { id: 'chatComposer.removeQuote', defaultMessage: 'Remove quote' },
});

export interface QuotePreviewBarProps {
  readonly quote: QuoteEmbed;
  readonly onRemove: () => void;
}

/** Previews an event that the text refers to. Removing the bar turns the reference into a plain link. */
export function QuotePreviewBar({ quote, onRemove }: QuotePreviewBarProps) {
  const { formatMessage } = useAppIntl();
  const { data: event, isLoading } = useQuotedEvent(quote);
  return (
    <PreviewBar icon={Quote} removeLabel={formatMessage(MESSAGES.remove)} onRemove={onRemove}>
      {event ? (
        <QuotedEventLine event={event} />
      ) : (
        <span className="truncate">{formatMessage(isLoading ? MESSAGES.loading : MESSAGES.unavailable)}</span>
      )}
    </PreviewBar>
  );
}

interface QuotedEventLineProps {
  readonly event: { readonly pubkey: string; readonly content: string; readonly tags: readonly (readonly string[])[] };
}

function QuotedEventLine({ event: { content, pubkey, tags } }: QuotedEventLineProps) {
  const { formatMessage } = useAppIntl();
  const title = tags.find(([name]) => name === 'title')?.[1];
  return (
    <>
      <span className="flex-none max-sm:sr-only">{formatMessage(MESSAGES.quoting)}</span>
      <PreviewAuthor pubkey={pubkey} />
      <span className="truncate">{title || <ReplyPreviewText content={content} tags={tags} />}</span>
    </>
  );
}
