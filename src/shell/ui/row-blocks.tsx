import { startTransition, useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react';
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
  /** A CSS length. Rows can be higher. */
  readonly rowHeight: string;
  /** Rows stay mounted once rendered, so that they keep their state. */
  readonly rowsStay?: boolean;
  /** Must return an `li` with a key. */
  readonly children: (item: Item) => ReactNode;
}

/** A list of thousands that costs no more than one of fifty: rows are only mounted near the view. */
export function RowBlocks<Item>({ items, ...look }: RowBlocksProps<Item>) {
  return chunksOf(items, ROWS_IN_STRETCH).map((stretch, index) => (
    <Near key={index} as="div" {...look} rows={stretch.length} nearPx={2 * NEAR_PX} isNearAtFirst={index === 0}>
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
      {...look}
      rows={block.length}
      nearPx={NEAR_PX}
      isNearAtFirst={isFirst && index < FIRST_BLOCKS}
    >
      {() => block.map(children)}
    </Near>
  ));

interface View {
  readonly isNear: boolean;
  /** The average height of a row when they were unmounted, so that nothing moves when scrolling back. */
  readonly rowPx?: number;
}

interface NearProps extends Pick<RowBlocksProps<never>, 'rowHeight' | 'rowsStay'> {
  readonly as: 'div' | 'ul';
  readonly rows: number;
  readonly nearPx: number;
  readonly isNearAtFirst: boolean;
  readonly children: () => ReactNode;
}

/** Mounts its content only near the view, and reserves its height otherwise. */
function Near({ as: Element, children, isNearAtFirst, nearPx, rowHeight, rows, rowsStay = false }: NearProps) {
  const place = useRef<HTMLElement>(null);
  const [{ isNear, rowPx }, setView] = useState<View>({ isNear: isNearAtFirst });
  const follow = useEffectEvent(({ boundingClientRect, isIntersecting }: IntersectionObserverEntry) => {
    // A row that contains the keyboard focus must stay mounted.
    const isHeld = rowsStay || (place.current?.contains(document.activeElement) ?? false);
    // A transition, because rendering many rows at once would block scrolling.
    startTransition(() =>
      setView((before) => {
        if (isIntersecting === before.isNear || (before.isNear && isHeld)) return before;
        return isIntersecting ? { isNear: true } : { isNear: false, rowPx: boundingClientRect.height / rows };
      }),
    );
  });
  useEffect(() => {
    if (!place.current) return undefined;
    const options = { root: place.current.closest(SCROLLER), rootMargin: `${nearPx}px 0px` };
    const observer = new IntersectionObserver((entries) => follow(entries.at(-1)!), options);
    observer.observe(place.current);
    return () => observer.disconnect();
  }, [nearPx]);
  return (
    <Element
      ref={(element: HTMLElement | null) => void (place.current = element)}
      style={isNear && rowsStay ? undefined : { minHeight: `calc(${rows} * ${rowPx ? `${rowPx}px` : rowHeight})` }}
    >
      {isNear && children()}
    </Element>
  );
}
