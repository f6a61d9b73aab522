// Finds everything in a text that isn't plain text: URLs, ids, hashtags, payments. At the same position, the first in
// this order wins: image, invoice, web address, id, hashtag, Cashu token, other URI.
import { CASHU_TOKEN_PATTERN } from './cashu/cashu-pattern.ts';
import { forwardSearch } from './forward-search.ts';
import { HASHTAG_PATTERN } from './hashtags.ts';
import { ADDRESS_END, addressSlashes } from './link-spans.ts';

export interface InlinePiece {
  readonly kind: 'image' | 'invoice' | 'address' | 'id' | 'hashtag' | 'cashu' | 'uri';
  readonly start: number;
  readonly end: number;
  /** The relevant part: an image's URL, or an invoice or id without its scheme. */
  readonly value: string;
}

type Find = (from: number) => InlinePiece | undefined;

const BECH32 = '[02-9ac-hj-np-z]+';
const INVOICE = new RegExp(String.raw`(?:lightning:)?(ln(?:bcrt|bc|tbs|tb)\d*[munp]?1${BECH32})`, 'gi');
const ID_OR_CASHU = new RegExp(
  String.raw`(?:nostr:|@)?((?:npub|note|nprofile|nevent|naddr)1${BECH32})|${CASHU_TOKEN_PATTERN.source}`,
  'gi',
);
const URI = /magnet:\?|nsite:\/\/|bitcoin:|lightning:/gi;
const WEB_ADDRESS = addressSlashes('https?|wss?');

/** Each search function with a pattern that every match of it contains. */
const SEARCHES: readonly (readonly [needs: RegExp, find: (text: string) => Find])[] = [
  [/!\[/, findImages],
  [/1/, findInvoices],
  [/\//, findAddresses],
  [/1|cashu/i, findCodes],
  [/#/, findHashtags],
  [/:/, findUris],
];

/**
 * Returns a function that finds the next piece at or after a position. Positions must be ascending. `undefined` if the
 * text contains no pieces.
 */
export function inlinePieceFinder(text: string): Find | undefined {
  const finders: Find[] = [];
  for (const [needs, find] of SEARCHES) if (needs.test(text)) finders.push(remembering(find(text)));
  if (finders.length === 0) return undefined;
  return (from) => {
    let first: InlinePiece | undefined;
    for (const find of finders) {
      const piece = find(from);
      if (piece && piece.start < (first?.start ?? Infinity)) first = piece;
    }
    return first;
  };
}

/** Searches again only after the position has passed the start of the last result. */
function remembering(find: Find): Find {
  let piece: InlinePiece | undefined;
  let ended = false;
  return (from) => {
    if (!ended && !(piece && piece.start >= from)) {
      piece = find(from);
      ended = !piece;
    }
    return piece;
  };
}

/** Finds markdown images without alternative text; others have already been replaced by their URL. */
function findImages(text: string): Find {
  const nextBracket = forwardSearch(text, /\]/g);
  const nextEnd = forwardSearch(text, /[\s)]/g);
  return (from) => {
    for (let start = text.indexOf('![', from); start >= 0; start = text.indexOf('![', nextBracket(start))) {
      const open = nextBracket(start) + 2;
      const scheme = /^\]\((https?:\/\/)/i.exec(text.slice(open - 2, open + 8))?.[1];
      const end = scheme ? nextEnd(open + scheme.length) : 0;
      if (scheme && text[end] === ')' && end > open + scheme.length) {
        return { kind: 'image', start, end: end + 1, value: text.slice(open, end) };
      }
    }
    return undefined;
  };
}

function findInvoices(text: string): Find {
  return (from) => matchFrom(text, from, INVOICE, 'invoice');
}

function findHashtags(text: string): Find {
  return (from) => matchFrom(text, from, HASHTAG_PATTERN, 'hashtag');
}

function findCodes(text: string): Find {
  return (from) => {
    const piece = matchFrom(text, from, ID_OR_CASHU, 'id');
    return piece?.value ? piece : piece && { ...piece, kind: 'cashu', value: text.slice(piece.start, piece.end) };
  };
}

function findAddresses(text: string): Find {
  const nextEnd = forwardSearch(text, ADDRESS_END);
  return (from) => {
    WEB_ADDRESS.lastIndex = from;
    for (let slash = WEB_ADDRESS.exec(text); slash; slash = WEB_ADDRESS.exec(text)) {
      const [, scheme, host = ''] = slash;
      const room = slash.index - from;
      const length = scheme === undefined ? hostLengthWithin(host, room) : scheme.length + 1;
      if (length === 0 || length > room) continue;
      const start = slash.index - length;
      const end = nextEnd(WEB_ADDRESS.lastIndex);
      return { kind: 'address', start, end, value: text.slice(start, end) };
    }
    return undefined;
  };
}

/** The length of the remaining host if a previous piece has taken its beginning. */
function hostLengthWithin(host: string, room: number): number {
  if (host.length <= room) return host.length;
  const rest = host.slice(host.length - room).replace(/^\./, '');
  return rest.includes('.') ? rest.length : 0;
}

function findUris(text: string): Find {
  const nextEnd = forwardSearch(text, /[\s<>|]/g);
  const nextPaymentEnd = forwardSearch(text, ADDRESS_END);
  return (from) => {
    URI.lastIndex = from;
    for (let scheme = URI.exec(text); scheme; scheme = URI.exec(text)) {
      const start = scheme.index;
      const end = (/^[mn]/i.test(scheme[0]) ? nextEnd : nextPaymentEnd)(URI.lastIndex);
      if (end > URI.lastIndex) return { kind: 'uri', start, end, value: text.slice(start, end) };
    }
    return undefined;
  };
}

function matchFrom(text: string, from: number, pattern: RegExp, kind: InlinePiece['kind']): InlinePiece | undefined {
  pattern.lastIndex = from;
  const match = pattern.exec(text);
  return match ? { kind, start: match.index, end: pattern.lastIndex, value: match[1] ?? '' } : undefined;
}
