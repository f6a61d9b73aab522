import { startTransition, useEffect, useRef, useState, type ReactNode } from 'react';
import { chunksOf } from '#src/core/chunks-of.ts';

const ROWS_IN_BLOCK = 10;
/** Blocks lie in stretches, so that those far away cost nothing either. */
const ROWS_IN_STRETCH = 200;
const NEAR_PX = 400;
/** Blocks that most screens show, so that a list is never empty at first. */
const FIRST_BLOCKS = 2;
const SCROLLER = '.overflow-auto, .overflow-y-auto';

export interface RowBlocksProps<Item> {
  readonly items: readonly Item[];
  /** As a CSS length. */
  readonly rowHeight: string;
  /** Some are higher. Once drawn they stay, so that nothing moves while somebody scrolls back. */
  readonly rowsDiffer?: boolean;
  /** With a key, as an `li`. */
  readonly children: (item: Item) => ReactNode;
}

/** A list of thousands costs no more than one of fifty: its rows are there while the reader is near. */
export function RowBlocks<Item>({ items, ...look }: RowBlocksProps<Item>) {
  return chunksOf(items, ROWS_IN_STRETCH).map((stretch, index) => (
    <Near key={index} as="div" {...heightOf(stretch, look)} nearPx={2 * NEAR_PX} isNearAtFirst={index === 0}>
      {() => <Blocks {...look} items={stretch} isFirst={index === 0} />}
    </Near>
  ));
}

const Blocks = <Item,>({ children, isFirst, items, ...look }: RowBlocksProps<Item> & { readonly isFirst: boolean }) =>
  chunksOf(items, ROWS_IN_BLOCK).map((block, index) => (
    // By its place: in a new order the rows of a few blocks change, and thousands would move.
    <Near
      key={index}
      as="ul"
      {...heightOf(block, look)}
      nearPx={NEAR_PX}
      isNearAtFirst={isFirst && index < FIRST_BLOCKS}
    >
      {() => block.map(children)}
    </Near>
  ));

const heightOf = (
  { length }: readonly unknown[],
  { rowHeight, rowsDiffer = false }: Pick<RowBlocksProps<never>, 'rowHeight' | 'rowsDiffer'>,
) => ({ height: `calc(${length} * ${rowHeight})`, stays: rowsDiffer });

interface NearProps {
  readonly as: 'div' | 'ul';
  readonly height: string;
  readonly nearPx: number;
  readonly isNearAtFirst: boolean;
  readonly stays: boolean;
  readonly children: () => ReactNode;
}

/** Draws what is in it only while the reader is near, and keeps its place otherwise. */
function Near({ as: Element, children, height, isNearAtFirst, nearPx, stays }: NearProps) {
  const place = useRef<HTMLElement>(null);
  const [isNear, setNear] = useState(isNearAtFirst);
  useEffect(() => {
    if (!place.current) return undefined;
    const options = { root: place.current.closest(SCROLLER), rootMargin: `${nearPx}px 0px` };
    const observer = new IntersectionObserver((entries) => {
      // Who works on a row with the keyboard must not lose it.
      const isHeld = stays || (place.current?.contains(document.activeElement) ?? false);
      const isIntersecting = entries.at(-1)?.isIntersecting === true;
      // Many rows at once would hold up the scrolling.
      startTransition(() => setNear((wasNear) => isIntersecting || (wasNear && isHeld)));
    }, options);
    observer.observe(place.current);
    return () => observer.disconnect();
  }, [stays, nearPx]);
  return (
    <Element
      ref={(element: HTMLElement | null) => void (place.current = element)}
      style={isNear && stays ? undefined : { minHeight: height }}
    >
      {isNear && children()}
    </Element>
  );
}
