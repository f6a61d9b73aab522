// A reply can quote a part of the message that it answers: ["quote", text, start, end]. The last two are positions in
// the rendered text, in UTF-16 units.
import type { ReplyQuote, ReplyTarget } from '#src/chat/timeline/fold/types.ts';

const QUOTE_TAG = 'quote';
const MAX_QUOTE_CHARS = 1024;
const MAX_QUOTE_OFFSET = 1_000_000;
const OFFSET = /^\d{1,7}$/;

/** The quote tags of a reply to this target. */
export function quoteTagsFor({ replyQuote }: Pick<ReplyTarget, 'replyQuote'>): string[][] {
  const quote = sanitizeQuote(replyQuote);
  if (!quote) return [];
  const { text, start, end } = quote;
  return [start === undefined ? [QUOTE_TAG, text] : [QUOTE_TAG, text, String(start), String(end)]];
}

/** The first quote in the tags of a reply. */
export function parseQuoteTag(tags: readonly (readonly string[])[]): ReplyQuote | undefined {
  const tag = tags.find(([name, given]) => name === QUOTE_TAG && typeof given === 'string' && given.trim() !== '');
  const text = cutUtf16(withoutControls(tag?.[1] ?? '').trim(), MAX_QUOTE_CHARS);
  if (!text) return undefined;
  const [start, end] = [tag?.[2], tag?.[3]].map((digits) => (OFFSET.test(digits ?? '') ? Number(digits) : undefined));
  return validQuoteOffsets(start, end) ? { text, start, end } : { text };
}

/** Cleans a selection for sending. Its position is dropped if cleaning has invalidated it. */
export function sanitizeQuote(quote: ReplyQuote | undefined): ReplyQuote | undefined {
  if (typeof quote?.text !== 'string') return undefined;
  const clean = withoutControls(quote.text);
  const text = cutUtf16(clean.trim(), MAX_QUOTE_CHARS);
  if (!text) return undefined;
  if (clean.length !== quote.text.length || !validQuoteOffsets(quote.start, quote.end)) return { text };
  const start = (quote.start ?? 0) + clean.length - clean.trimStart().length;
  return { text, start, end: start + text.length };
}

const validQuoteOffsets = (start = NaN, end = NaN): boolean =>
  Number.isSafeInteger(start) && Number.isSafeInteger(end) && start >= 0 && end > start && end <= MAX_QUOTE_OFFSET;

/** Cuts to at most `units` UTF-16 units, without splitting a surrogate pair. */
function cutUtf16(text: string, units: number): string {
  if (text.length <= units) return text;
  const last = text.charCodeAt(units - 1);
  return text.slice(0, last >= 0xd800 && last <= 0xdbff ? units - 1 : units);
}

/** Keeps tabs and line feeds. */
const withoutControls = (text: string): string => text.replace(/(?![\t\n\u0080-\u009f])\p{Cc}/gu, '');
