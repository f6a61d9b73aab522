import { decode } from 'nostr-tools/nip19';
import { maskCodeSpans } from '#src/chat/render/text/markdown/inline-code.ts';

/** An event that the text points at. */
export type QuoteEmbed = {
  /** As it stands in the text. */
  readonly value: string;
  readonly index: number;
} & (
  | { readonly type: 'note' | 'nevent'; readonly eventId: string; readonly relay?: string; readonly author?: string }
  | { readonly type: 'naddr'; readonly kind: number; readonly pubkey: string; readonly identifier: string }
);

const REFERENCE = /(?:nostr:)?\b((?:nevent1|note1|naddr1)[02-9ac-hj-np-z]+)\b/g;

/** In the order of the text; what stands in code is no reference. */
export const findQuotedReferences = (text: string): QuoteEmbed[] =>
  [...maskCodeSpans(text).matchAll(REFERENCE)].flatMap(({ 0: value, 1: code = '', index }) => {
    const target = decodeReference(code);
    return target ? [{ value, index, ...target }] : [];
  });

function decodeReference(code: string) {
  try {
    const { type, data } = decode(code);
    if (type === 'note') return { type, eventId: data } as const;
    if (type === 'naddr') {
      const { identifier, kind, pubkey } = data;
      return { type, identifier, kind, pubkey } as const;
    }
    if (type !== 'nevent') return undefined;
    const { author, id: eventId, relays: [relay] = [] } = data;
    return { type, eventId, ...(relay && { relay }), ...(author && { author }) } as const;
  } catch {
    return undefined; // a code that is cut or mistyped
  }
}
