import { startTransition, useEffect, useRef, useState, type ReactNode } from 'react';

const ROWS_IN_BLOCK = 10;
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
export function RowBlocks<Item>({ children, items, rowHeight, rowsDiffer = false }: RowBlocksProps<Item>) {
  const blocks = Array.from({ length: Math.ceil(items.length / ROWS_IN_BLOCK) }, (_, index) =>
    items.slice(index * ROWS_IN_BLOCK, (index + 1) * ROWS_IN_BLOCK),
  );
  return blocks.map((block, index) => (
    // By its place: in a new order the rows of a few blocks change, and thousands would move.
    <RowBlock
      key={index}
      height={`calc(${block.length} * ${rowHeight})`}
      isNearAtFirst={index < FIRST_BLOCKS}
      stays={rowsDiffer}
    >
      {() => block.map(children)}
    </RowBlock>
  ));
}

interface RowBlockProps {
  readonly height: string;
  readonly isNearAtFirst: boolean;
  readonly stays: boolean;
  readonly children: () => ReactNode;
}

function RowBlock({ children, height, isNearAtFirst, stays }: RowBlockProps) {
  const place = useRef<HTMLUListElement>(null);
  const [isNear, setNear] = useState(isNearAtFirst);
  useEffect(() => {
    if (!place.current) return undefined;
    const options = { root: place.current.closest(SCROLLER), rootMargin: `${NEAR_PX}px 0px` };
    const observer = new IntersectionObserver((entries) => {
      // Who works on a row with the keyboard must not lose it.
      const isHeld = stays || (place.current?.contains(document.activeElement) ?? false);
      const isIntersecting = entries.at(-1)?.isIntersecting === true;
      // Many rows at once would hold up the scrolling.
      startTransition(() => setNear((wasNear) => isIntersecting || (wasNear && isHeld)));
    }, options);
    observer.observe(place.current);
    return () => observer.disconnect();
  }, [stays]);
  return (
    <ul ref={place} style={isNear && stays ? undefined : { minHeight: height }}>
      {isNear && children()}
    </ul>
  );
}
