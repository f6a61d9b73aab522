import { useEffect, useLayoutEffect, useRef, type RefObject } from 'react';
import { useMediaQuery } from '#src/shell/gestures/use-media-query.ts';

const BAR_MAX_PX = 160;
const DOCUMENT_MIN_PX = 120;

/** Cached heights of empty text boxes, so that opening a chat needs no measuring. */
const emptyHeights = new Map<string, string>();

/** Lets a text box grow with its text. It never shrinks while the user is appending text. */
export function useTextBoxHeight(
  field: RefObject<HTMLTextAreaElement | null>,
  display: string,
  layout: 'bar' | 'document',
): void {
  const before = useRef('');
  const isWide = useMediaQuery('(min-width: 768px)');
  const key = `${layout}:${isWide}`;

  useLayoutEffect(() => {
    const box = field.current;
    if (!box) return;
    const isTypedOn = display !== '' && display.startsWith(before.current);
    before.current = display;
    if (isTypedOn) growTo(box, clampHeight(box.scrollHeight, layout));
    else if (display) measure(box, layout);
    else showEmpty(box, layout, key);
  }, [display, field, key, layout]);

  useEffect(() => {
    const box = field.current;
    if (!box) return undefined;
    const onResize = () => measure(box, layout);
    let width = box.clientWidth;
    // The width changes when buttons beside the box appear or disappear. An empty box has one line at any width.
    const observer = new ResizeObserver(() => {
      if (box.clientWidth !== width && box.value) onResize();
      width = box.clientWidth;
    });
    observer.observe(box);
    window.addEventListener('resize', onResize);
    return () => {
      observer.disconnect();
      window.removeEventListener('resize', onResize);
    };
  }, [field, layout]);
}

function showEmpty(box: HTMLTextAreaElement, layout: 'bar' | 'document', key: string): void {
  const known = emptyHeights.get(key);
  if (known === undefined) emptyHeights.set(key, measure(box, layout));
  else box.style.height = known;
}

function growTo(box: HTMLElement, height: number): void {
  if (height > box.offsetHeight) box.style.height = inRem(height);
}

function measure(box: HTMLTextAreaElement, layout: 'bar' | 'document'): string {
  const parent = box.parentElement;
  // Keeps the page from jumping while the box has no fixed height.
  if (parent) parent.style.height = `${parent.offsetHeight}px`;
  // Not "auto", because the box would then fill its parent.
  box.style.height = '0';
  box.style.height = inRem(clampHeight(box.scrollHeight, layout));
  if (parent) parent.style.height = '';
  return box.style.height;
}

/** In rem, so that the box follows the user's text size. */
const inRem = (px: number): string =>
  `${px / Number.parseFloat(getComputedStyle(document.documentElement).fontSize)}rem`;

function clampHeight(height: number, layout: 'bar' | 'document'): number {
  if (layout === 'bar') return Math.min(height, BAR_MAX_PX);
  return Math.min(Math.max(height, DOCUMENT_MIN_PX), Math.max(240, Math.round(window.innerHeight * 0.5)));
}
