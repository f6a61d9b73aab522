/** What an element looks like, without anything that it does. */
export interface ElementPicture {
  readonly tag: string;
  readonly attributes: Readonly<Record<string, string>>;
  readonly children: readonly (ElementPicture | string)[];
  /** From its end, where conversations are read. */
  readonly scrolledUpPx?: number;
}

/** By these the styles know it. */
const STYLED =
  /^(?:class|style|dir|lang|start|width|height|data-.*|aria-(?:current|expanded|pressed|selected)|viewBox|d|[xy][12]?|r[xy]?|c[xy]|pathLength|fill.*|stroke.*)$/;
/** They show what is not in the page, run something, or hold what nobody else should read. */
const CLOSED = new Set(['IFRAME', 'VIDEO', 'AUDIO', 'CANVAS', 'OBJECT', 'EMBED', 'INPUT', 'SELECT']);
const UNSEEN = new Set(['SCRIPT', 'STYLE', 'LINK', 'TEMPLATE', 'NOSCRIPT']);
/** A larger picture takes longer to copy than to fetch again. */
const MAX_COPIED_PX = 128;

/** Nothing for what draws nothing. What lies above or below the window only keeps its height. */
export function describeElement(element: Element): ElementPicture | undefined {
  const { tagName } = element;
  if (UNSEEN.has(tagName)) return undefined;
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
    // No field: nobody would take what is written into it.
    return { tag: 'div', attributes: withStyle(`${size};color:${color}`), children: [value || placeholder] };
  }
  // The list that the page lies over on phones has as many elements as the page.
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

/** By address. The same people stand beside many messages, and to copy their pictures takes longest of all. */
const copies = new Map<string, string>();

/** Addresses of this page's own data end with it. */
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
