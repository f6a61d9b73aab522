import { diffEdit } from '../model/apply-edit.ts';

/** What decides where a character of the text area stands. */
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
/** Gives an empty line its height. */
const EMPTY_LINE = '\u200B';

export interface MirrorLine {
  readonly element: HTMLElement;
  readonly node: Text;
  readonly text: string;
}

/** Lays the mirror over the text area with the same metrics, so that both break their lines alike. */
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
    // Some phones enlarge the text of one but not of the other.
    if (wanted > 0 && got > 0 && Math.abs(wanted - got) > 0.001) {
      mirror.style.setProperty(prop, `${wanted ** 2 / got}px`);
    }
  }
}

/** Puts a text into the mirror, a block for each line, and touches only what changed: laying out text is what costs. */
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
  const node = document.createTextNode(text || EMPTY_LINE);
  element.append(node);
  return { element, node, text };
}

function rewriteLine({ element, node }: MirrorLine, text: string): MirrorLine {
  const { start, end, inserted } = diffEdit(node.data, text || EMPTY_LINE);
  node.replaceData(start, end - start, inserted);
  return { element, node, text };
}
