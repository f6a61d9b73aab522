import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import { maskCodeSpans } from '#src/chat/render/text/markdown/inline-code.ts';

/** An event that the text refers to. */
export type QuoteEmbed = {
  /** The reference as written in the text. */
  readonly value: string;
  readonly index: number;
} & (
  | { readonly type: 'event'; readonly eventId: string; readonly relay?: string; readonly author?: string }
  | { readonly type: 'naddr'; readonly kind: number; readonly pubkey: string; readonly identifier: string }
);

const REFERENCE = /(?:nostr:)?\b((?:nevent1|note1|naddr1)[02-9ac-hj-np-z]+)\b/g;

/** In text order. References in code don't count. */
export const findQuotedReferences = (text: string): QuoteEmbed[] =>
  [...maskCodeSpans(text).matchAll(REFERENCE)].flatMap(({ 0: value, 1: code = '', index }) => {
    const target = decodeReference(code);
    return target ? [{ value, index, ...target }] : [];
  });

/** `undefined` for a truncated or mistyped code. */
function decodeReference(code: string) {
  const id = parseNostrId(code);
  if (id?.kind === 'addr') return { type: 'naddr', ...id.addr } as const;
  if (id?.kind !== 'event') return undefined;
  const { author, eventId, relays: [relay] = [] } = id;
  return { type: 'event', eventId, ...(relay && { relay }), ...(author && { author }) } as const;
}
