import type { TextRange } from '../format/types.ts';
import { codeRanges } from './code-ranges.ts';
import { MENTION_REFERENCE, decodeMentionPubkey, mentionLabel } from './mentions.ts';
import type { EmojiUrlOf, LabelOf, RichTextAtom, RichTextModel } from './types.ts';

/** A placeholder character for a custom emoji, whose image is rendered over it. */
const EMOJI_PLACEHOLDER = '⬜';

const SHORTCODE = /:([\w+-]+):/g;

type Found = TextRange & { readonly label: string } & (Pick<MentionAtom, 'pubkey'> | Pick<EmojiAtom, 'emoji'>);
type MentionAtom = Extract<RichTextAtom, { pubkey: string }>;
type EmojiAtom = Extract<RichTextAtom, { emoji: object }>;

export function buildRichTextModel(canonical: string, labelOf: LabelOf, emojiUrlOf?: EmojiUrlOf): RichTextModel {
  const mayMention = canonical.includes('nostr:');
  const found = [
    ...(mayMention ? findMentions(canonical, labelOf) : []),
    ...(emojiUrlOf && canonical.includes(':') ? findEmoji(canonical, emojiUrlOf) : []),
  ];
  if (found.length === 0) return { canonical, display: canonical, atoms: [] };
  const isCode = codeTest(canonical);
  found.sort((first, second) => first.start - second.start);

  const atoms: RichTextAtom[] = [];
  let display = '';
  let at = 0;
  for (const { start, end, label, ...what } of found) {
    if (start < at || isCode(start)) continue;
    display += canonical.slice(at, start);
    atoms.push({ cStart: start, cEnd: end, dStart: display.length, dEnd: display.length + label.length, ...what });
    display += label;
    at = end;
  }
  return { canonical, display: display + canonical.slice(at), atoms };
}

function findMentions(canonical: string, labelOf: LabelOf): Found[] {
  return Array.from(canonical.matchAll(MENTION_REFERENCE)).flatMap(({ 0: reference, 1: prefix, 2: data, index }) => {
    const pubkey = decodeMentionPubkey(prefix ?? '', data ?? '');
    if (!pubkey) return [];
    const label = labelOf(pubkey) || mentionLabel(undefined, pubkey);
    return [{ start: index, end: index + reference.length, label, pubkey }];
  });
}

function findEmoji(canonical: string, emojiUrlOf: EmojiUrlOf): Found[] {
  return Array.from(canonical.matchAll(SHORTCODE)).flatMap(({ 0: written, 1: shortcode = '', index }) => {
    const url = emojiUrlOf(shortcode);
    if (!url) return [];
    return [{ start: index, end: index + written.length, label: EMOJI_PLACEHOLDER, emoji: { shortcode, url } }];
  });
}

/** Positions must be tested in ascending order. */
function codeTest(text: string): (position: number) => boolean {
  const ranges = codeRanges(text);
  let next = 0;
  return (position) => {
    while (next < ranges.length && (ranges[next]?.end ?? 0) <= position) next++;
    return (ranges[next]?.start ?? Infinity) <= position;
  };
}

/** The edge of an atom to which a position inside it is mapped. */
type Side = 'start' | 'end';

export function displayToCanonical({ atoms }: RichTextModel, dPosition: number, side: Side = 'end'): number {
  let offset = 0;
  for (const { cStart, cEnd, dStart, dEnd } of atoms) {
    if (dPosition <= dStart) break;
    if (dPosition < dEnd) return side === 'start' ? cStart : cEnd;
    offset = cEnd - dEnd;
  }
  return dPosition + offset;
}

export function canonicalToDisplay({ atoms }: RichTextModel, cPosition: number, side: Side = 'end'): number {
  let offset = 0;
  for (const { cStart, cEnd, dStart, dEnd } of atoms) {
    if (cPosition <= cStart) break;
    if (cPosition < cEnd) return side === 'start' ? dStart : dEnd;
    offset = dEnd - cEnd;
  }
  return cPosition + offset;
}

/** The atom that contains a position of the displayed text. */
export const atomAt = ({ atoms }: RichTextModel, dPosition: number): RichTextAtom | undefined =>
  atoms.find(({ dStart, dEnd }) => dStart < dPosition && dPosition < dEnd);
