import { RichFlag } from './highlight-rich-text.ts';

/** The classes for text formats in the composer, styled in rich-text.css. None changes the width of a character. */
const CLASSES: readonly (readonly [flag: number, className: string])[] = [
  [RichFlag.BOLD | RichFlag.HEADING, 'rt-bold'],
  [RichFlag.ITALIC, 'rt-italic'],
  [RichFlag.UNDERLINE, 'rt-u'],
  [RichFlag.STRIKE, 'rt-s'],
  [RichFlag.SPOILER, 'rt-spoiler'],
  [RichFlag.CODE, 'rt-code'],
];

/** The classes for a run's flags; empty for plain text. */
export function richPieceClass(flags: number): string {
  const has = (flag: number): boolean => (flags & flag) !== 0;
  const classes = has(RichFlag.MARKER) ? [] : CLASSES.filter(([flag]) => has(flag)).map(([, className]) => className);
  if (has(RichFlag.MARKER)) classes.push(has(RichFlag.QUOTE) ? 'rt-quote-marker' : 'rt-marker');
  if (has(RichFlag.MENTION)) classes.push('rt-mention');
  else if (has(RichFlag.LINK)) classes.push('rt-link');
  if (has(RichFlag.CODE_BLOCK)) classes.push('rt-code-block');
  if (has(RichFlag.SUBTEXT)) classes.push('rt-subtext');
  if (has(RichFlag.LIST)) classes.push('rt-list');
  return classes.join(' ');
}
