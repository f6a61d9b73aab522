import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import { maskCodeSpans } from '#src/chat/render/text/markdown/inline-code.ts';

/** An event that the text points at. */
export type QuoteEmbed = {
  /** As it stands in the text. */
  readonly value: string;
  readonly index: number;
} & (
  | { readonly type: 'event'; readonly eventId: string; readonly relay?: string; readonly author?: string }
  | { readonly type: 'naddr'; readonly kind: number; readonly pubkey: string; readonly identifier: string }
);

const REFERENCE = /(?:nostr:)?\b((?:nevent1|note1|naddr1)[02-9ac-hj-np-z]+)\b/g;

/** In the order of the text; what stands in code is no reference. */
export const findQuotedReferences = (text: string): QuoteEmbed[] =>
  [...maskCodeSpans(text).matchAll(REFERENCE)].flatMap(({ 0: value, 1: code = '', index }) => {
    const target = decodeReference(code);
    return target ? [{ value, index, ...target }] : [];
  });

/** Nothing for a code that is cut or mistyped. */
function decodeReference(code: string) {
  const id = parseNostrId(code);
  if (id?.kind === 'addr') return { type: 'naddr', ...id.addr } as const;
  if (id?.kind !== 'event') return undefined;
  const { author, eventId, relays: [relay] = [] } = id;
  return { type: 'event', eventId, ...(relay && { relay }), ...(author && { author }) } as const;
}
