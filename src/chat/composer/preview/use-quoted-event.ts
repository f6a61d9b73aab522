import { useAddrEvent, useEvent } from '#src/chat/render/quotes/use-event.ts';
import type { QuoteEmbed } from '../quoted-references.ts';

/** The event that the text refers to; null if no relay has it. */
export function useQuotedEvent(quote: QuoteEmbed) {
  const { eventId, relay, author } = quote.type === 'event' ? quote : {};
  const byId = useEvent(eventId, relay ? [relay] : [], author);
  const byAddress = useAddrEvent(quote.type === 'naddr' ? quote : undefined);
  return quote.type === 'event' ? byId : byAddress;
}
