// Normalises a message by removing what spammers vary: numbers, URLs, trailing codes, stretched letters.
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';

export interface MessageShape {
  readonly shape: string;
  /** In order, including repeats. */
  readonly words: readonly string[];
  readonly isGibberish: boolean;
  /** Only set for texts that people don't repeat by chance. */
  readonly wordSet?: ReadonlySet<string>;
}

const MIN_SUBSTANTIAL_WORDS = 8;
const MIN_LINKED_WORDS = 5;
/** Texts that start with this many equal words needn't be compared further. */
const MAX_COMPARED_WORDS = 128;

export const messageShapeOf = rememberPerRow(({ content }: Pick<PlainRumor, 'content'>): MessageShape => {
  const shape = floodShape(content);
  const words = shapeWords(shape);
  const isSubstantial = words.length >= (shape.includes('@') ? MIN_LINKED_WORDS : MIN_SUBSTANTIAL_WORDS);
  return {
    shape,
    words,
    isGibberish: isGibberishShape(shape),
    ...(isSubstantial && { wordSet: new Set(words.slice(0, MAX_COMPARED_WORDS)) }),
  };
});

export const floodShape = (content: string): string =>
  collapseSpace(content.toLowerCase().replace(/[\u200b-\u200f\u2060\ufeff]/g, ''))
    .replace(/https?:\/\/\S*/g, '@')
    .replace(/([>!]) *[a-z0-9]{4,9}$/, '$1#')
    .replace(/[\p{L}\p{Nd}]+/gu, (run) => (/\p{Nd}/u.test(run) ? '#' : run))
    .replace(/(\p{L})\1{2,}/gu, '$1')
    .replace(/\s+/g, ' ')
    .trim();

const collapseSpace = (text: string): string => text.replace(/\s+/g, ' ').trim();

const shapeWords = (shape: string): string[] => shape.match(/\p{L}[\p{L}\p{Nd}_]*/gu) ?? [];

/** Random keystrokes: one or two different letters, repeated. */
function isGibberishShape(shape: string): boolean {
  const letters = shape.match(/\p{L}/gu) ?? [];
  const distinct = new Set(letters).size;
  return distinct === 1 || (distinct === 2 && letters.length >= 3);
}
