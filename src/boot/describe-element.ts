import { UNTIL_RELOAD } from '#src/chat/timeline/dom-attributes.ts';

/** The appearance of an element, without its behaviour. */
export interface ElementPicture {
  readonly tag: string;
  readonly attributes: Readonly<Record<string, string>>;
  readonly children: readonly (ElementPicture | string)[];
  /** The distance from the end, because conversations are read from there. */
  readonly scrolledUpPx?: number;
}

/** The attributes that styles depend on. */
const STYLED =
  /^(?:class|style|dir|lang|start|width|height|data-.*|aria-(?:current|expanded|pressed|selected)|viewBox|d|[xy][12]?|r[xy]?|c[xy]|pathLength|fill.*|stroke.*)$/;
/** Elements that show content from outside of the page, run code, or may contain private input. */
const CLOSED = new Set(['IFRAME', 'VIDEO', 'AUDIO', 'CANVAS', 'OBJECT', 'EMBED', 'INPUT', 'SELECT']);
const UNSEEN = new Set(['SCRIPT', 'STYLE', 'LINK', 'TEMPLATE', 'NOSCRIPT']);
/** Copying a larger image takes longer than loading it again. */
const MAX_COPIED_PX = 128;

/** Undefined for elements that are invisible or gone after a reload. Elements above or below the window only keep their height. */
export function describeElement(element: Element): ElementPicture | undefined {
  const { tagName } = element;
  if (UNSEEN.has(tagName) || element.hasAttribute(UNTIL_RELOAD)) return undefined;
  const tag = tagName.toLowerCase();
  const attributes = Object.fromEntries(
    [...element.attributes].filter(({ name }) => STYLED.test(name)).map(({ name, value }) => [name, value]),
  );
  const box = element.getBoundingClientRect();
  const withStyle = (css: string) => ({
    ...attributes,
    style: `${attributes.style ?? ''};box-sizing:border-box;${css}`,
  });
  const size = `width:${box.width}px;height:${box.height}px`;

  if (box.height > 0 && (box.bottom < 0 || box.top > window.innerHeight)) {
    return { tag, attributes: withStyle(`height:${box.height}px`), children: [] };
  }
  if (element instanceof HTMLImageElement) {
    const src = sourceOf(element);
    return { tag, attributes: { ...withStyle(size), ...(src && { src }) }, children: [] };
  }
  if (element instanceof HTMLTextAreaElement) {
    const { placeholder, value } = element;
    const { color } = getComputedStyle(element, value ? undefined : '::placeholder');
    // Not an input field, because text entered there would be lost.
    return { tag: 'div', attributes: withStyle(`${size};color:${color}`), children: [value || placeholder] };
  }
  // On phones, the list beneath the page has as many elements as the page itself.
  const isCovered = element.hasAttribute('inert') && getComputedStyle(element).visibility === 'hidden';
  if (isCovered) return { tag, attributes, children: [] };
  if (CLOSED.has(tagName)) return { tag: 'div', attributes: withStyle(size), children: [] };

  const children: (ElementPicture | string)[] = [];
  for (const child of element.childNodes) {
    const picture = child instanceof Element ? describeElement(child) : child instanceof Text && child.data;
    if (picture) children.push(picture);
  }
  const { clientHeight, scrollHeight, scrollTop } = element;
  return { tag, attributes, children, ...(scrollTop > 0 && { scrolledUpPx: scrollHeight - clientHeight - scrollTop }) };
}

/** By address. The same avatars appear next to many messages, and copying images takes most of the time. */
const copies = new Map<string, string>();

/** Addresses of data in this page's memory aren't valid in the next one. */
function sourceOf(image: HTMLImageElement): string | undefined {
  const { currentSrc, naturalHeight, naturalWidth } = image;
  if (!currentSrc.startsWith('blob:')) return currentSrc;
  if (naturalWidth === 0 || Math.max(naturalWidth, naturalHeight) > MAX_COPIED_PX) return undefined;
  const known = copies.get(currentSrc);
  if (known) return known;
  const canvas = document.createElement('canvas');
  canvas.width = naturalWidth;
  canvas.height = naturalHeight;
  canvas.getContext('2d', { willReadFrequently: true })?.drawImage(image, 0, 0);
  const copy = canvas.toDataURL('image/webp');
  copies.set(currentSrc, copy);
  return copy;
}
