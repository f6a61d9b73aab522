const CARET_MIRROR_PROPS = [
  'direction',
  'box-sizing',
  'width',
  'height',
  'border-top-width',
  'border-right-width',
  'border-bottom-width',
  'border-left-width',
  'border-style',
  'padding-top',
  'padding-right',
  'padding-bottom',
  'padding-left',
  'font-style',
  'font-variant',
  'font-weight',
  'font-stretch',
  'font-size',
  'font-size-adjust',
  'line-height',
  'font-family',
  'text-align',
  'text-transform',
  'text-indent',
  'text-decoration',
  'letter-spacing',
  'word-spacing',
  'tab-size',
  '-moz-tab-size',
  'white-space',
  'word-wrap',
  'word-break',
] as const;

export interface CaretPoint {
  readonly top: number;
  readonly left: number;
}

/** The position of a character in a text field, relative to the field's corner and its current scroll position. */
export function caretCoordinates(field: HTMLTextAreaElement | HTMLInputElement, position: number): CaretPoint {
  const mirror = document.createElement('div');
  const style = getComputedStyle(field);
  for (const prop of CARET_MIRROR_PROPS) mirror.style.setProperty(prop, style.getPropertyValue(prop));
  const isLine = field instanceof HTMLInputElement;
  Object.assign(mirror.style, {
    position: 'absolute',
    top: '0',
    left: '0',
    visibility: 'hidden',
    // Without the field's scroll bar, lines would break differently.
    overflow: field.scrollHeight > field.clientHeight ? 'hidden scroll' : 'hidden',
    whiteSpace: isLine ? 'pre' : 'pre-wrap',
    overflowWrap: isLine ? 'normal' : 'break-word',
  });
  // Needs the whole text, because a word that doesn't fit wraps as a whole. The zero-width space makes the end
  // measurable.
  const text = document.createTextNode(`${field.value}\u200B`);
  mirror.append(text);
  document.body.append(mirror);
  const letter = document.createRange();
  letter.setStart(text, position);
  letter.setEnd(text, position + 1);
  const box = mirror.getBoundingClientRect();
  const { top, left } = letter.getBoundingClientRect();
  mirror.remove();
  return { top: top - box.top - field.scrollTop, left: left - box.left - field.scrollLeft };
}
