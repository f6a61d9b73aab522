import { startTransition, useEffect, useRef, useState, type ReactNode } from 'react';
import { chunksOf } from '#src/core/chunks-of.ts';

const ROWS_IN_BLOCK = 10;
/** Blocks are grouped into stretches, so that distant ones cost nothing either. */
const ROWS_IN_STRETCH = 200;
const NEAR_PX = 400;
/** Blocks that are usually visible and therefore render immediately. */
const FIRST_BLOCKS = 2;
const SCROLLER = '.overflow-auto, .overflow-y-auto';

export interface RowBlocksProps<Item> {
  readonly items: readonly Item[];
  /** A CSS length. */
  readonly rowHeight: string;
  /**
   * Rows can be higher than `rowHeight`. They then stay mounted once rendered, so that nothing moves when scrolling
   * back.
   */
  readonly rowsDiffer?: boolean;
  /** Must return an `li` with a key. */
  readonly children: (item: Item) => ReactNode;
}

/** A list of thousands that costs no more than one of fifty: rows are only mounted near the view. */
export function RowBlocks<Item>({ items, ...look }: RowBlocksProps<Item>) {
  return chunksOf(items, ROWS_IN_STRETCH).map((stretch, index) => (
    <Near key={index} as="div" {...heightOf(stretch, look)} nearPx={2 * NEAR_PX} isNearAtFirst={index === 0}>
      {() => <Blocks {...look} items={stretch} isFirst={index === 0} />}
    </Near>
  ));
}

const Blocks = <Item,>({ children, isFirst, items, ...look }: RowBlocksProps<Item> & { readonly isFirst: boolean }) =>
  chunksOf(items, ROWS_IN_BLOCK).map((block, index) => (
    // Keyed by index: when the order changes, a few blocks render new rows instead of thousands of rows moving.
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

/** Mounts its content only near the view, and reserves its height otherwise. */
function Near({ as: Element, children, height, isNearAtFirst, nearPx, stays }: NearProps) {
  const place = useRef<HTMLElement>(null);
  const [isNear, setNear] = useState(isNearAtFirst);
  useEffect(() => {
    if (!place.current) return undefined;
    const options = { root: place.current.closest(SCROLLER), rootMargin: `${nearPx}px 0px` };
    const observer = new IntersectionObserver((entries) => {
      // A row that contains the keyboard focus must stay mounted.
      const isHeld = stays || (place.current?.contains(document.activeElement) ?? false);
      const isIntersecting = entries.at(-1)?.isIntersecting === true;
      // A transition, because rendering many rows at once would block scrolling.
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
