import { diffEdit } from '../model/apply-edit.ts';

/** The CSS properties that affect the position of characters in the text area. */
const MIRRORED_STYLE_PROPS = [
  'font-family',
  'font-size',
  'font-weight',
  'font-style',
  'font-stretch',
  'font-variant',
  'font-feature-settings',
  'line-height',
  'letter-spacing',
  'word-spacing',
  'text-indent',
  'text-transform',
  'text-align',
  'tab-size',
  'padding-top',
  'padding-right',
  'padding-bottom',
  'padding-left',
  'border-top-width',
  'border-right-width',
  'border-bottom-width',
  'border-left-width',
  'direction',
  'unicode-bidi',
  'word-break',
  'overflow-wrap',
] as const;
const SCALED_METRIC_PROPS = ['font-size', 'line-height', 'letter-spacing', 'word-spacing'] as const;
/** Keeps the height of an empty line. */
const EMPTY_LINE = '\u200B';

/**
 * The time for measuring grows with the number of visual lines in a text node, so long lines are split into several
 * nodes. They are split before white space, where no ligature or kerning can be affected.
 */
const NODE_CHARS = 1_000;
const NODE_TEXTS = new RegExp(`.{1,${NODE_CHARS}}(?=\\s|$)|.{1,${NODE_CHARS}}`, 'gsu');

/** A line of text in the mirror. A changed text creates a new object. */
export interface MirrorLine {
  readonly element: HTMLElement;
  readonly text: string;
}

/** Positions the mirror over the text area with the same metrics, so that lines wrap identically. */
export function copyFieldGeometry(field: HTMLTextAreaElement, overlay: HTMLElement, mirror: HTMLElement): void {
  const style = getComputedStyle(field);
  overlay.style.top = `${field.offsetTop}px`;
  overlay.style.left = `${field.offsetLeft}px`;
  overlay.style.width = style.width;
  overlay.style.height = style.height;
  for (const prop of MIRRORED_STYLE_PROPS) mirror.style.setProperty(prop, style.getPropertyValue(prop));
  const mirrored = getComputedStyle(mirror);
  for (const prop of SCALED_METRIC_PROPS) {
    const wanted = Number.parseFloat(style.getPropertyValue(prop));
    const got = Number.parseFloat(mirrored.getPropertyValue(prop));
    // Some phones enlarge the text of only one of them.
    if (wanted > 0 && got > 0 && Math.abs(wanted - got) > 0.001) {
      mirror.style.setProperty(prop, `${wanted ** 2 / got}px`);
    }
  }
}

/** Writes a text into the mirror, one block per line. Updates only changed lines, because layout is expensive. */
export function writeMirrorLines(parent: HTMLElement, lines: readonly MirrorLine[], text: string): MirrorLine[] {
  const texts = text.split('\n');
  const shorter = Math.min(texts.length, lines.length);
  let start = 0;
  while (start < shorter && lines[start]?.text === texts[start]) start++;
  let kept = 0;
  while (kept < shorter - start && lines.at(-1 - kept)?.text === texts.at(-1 - kept)) kept++;

  const after = lines.slice(lines.length - kept);
  const old = lines.slice(start, lines.length - kept);
  const changed = texts.slice(start, texts.length - kept).map((line, index) => {
    const reused = old[index];
    return reused ? rewriteLine(reused, line) : createLine(line);
  });
  for (const { element } of old.slice(changed.length)) element.remove();
  const added = changed.slice(old.length).map(({ element }) => element);
  if (after[0]) after[0].element.before(...added);
  else parent.append(...added);
  return [...lines.slice(0, start), ...changed, ...after];
}

function createLine(text: string): MirrorLine {
  const element = document.createElement('div');
  element.append(...(text.match(NODE_TEXTS) ?? [EMPTY_LINE]));
  return { element, text };
}

function rewriteLine({ element, text: before }: MirrorLine, text: string): MirrorLine {
  const { start, end, inserted } = diffEdit(before, text);
  let nodeStart = 0;
  for (const node of element.childNodes) {
    if (!(node instanceof Text) || before === '' || text === '') break;
    const nodeEnd = nodeStart + node.length;
    if (end <= nodeEnd) {
      if (start < nodeStart || node.length + inserted.length > 2 * NODE_CHARS) break;
      node.replaceData(start - nodeStart, end - start, inserted);
      return { element, text };
    }
    nodeStart = nodeEnd;
  }
  element.replaceChildren(...(text.match(NODE_TEXTS) ?? [EMPTY_LINE]));
  return { element, text };
}

/** The rectangles of a part of a line, one per visual line and direction. */
export type RectsOf = (start: number, end: number) => DOMRect[];

/** Reuses a single range, because the browser updates every existing range when the text changes. */
export function createRuler({ element }: Pick<MirrorLine, 'element'>): RectsOf {
  const range = document.createRange();
  const nodes = Array.from(element.childNodes).filter((node) => node instanceof Text);
  const locate = (position: number): [node: Node, offset: number] => {
    let rest = position;
    for (const node of nodes) {
      if (rest <= node.length) return [node, rest];
      rest -= node.length;
    }
    return [element, element.childNodes.length];
  };
  const measure: RectsOf = (start, end) => {
    range.setStart(...locate(start));
    range.setEnd(...locate(end));
    return Array.from(range.getClientRects()).filter(({ height }) => height > 0);
  };
  return (start, end) => {
    const rects = measure(start, end);
    // For the first letter of a wrapped line, WebKit returns an additional empty rectangle at the end of the previous
    // line. Trailing white space there may also have an empty rectangle, but only one.
    const isEmptyFirst = rects.length > 1 && rects[0]?.width === 0;
    return isEmptyFirst && measure(start, start + 1).length > 1 ? rects.slice(1) : rects;
  };
}
