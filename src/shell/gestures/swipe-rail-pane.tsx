import { Suspense, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { cn } from '../ui/cn.ts';
import { lazyPart } from '../ui/parts/lazy-part.tsx';
import { OptionalPart } from '../ui/parts/optional-part.tsx';
import { useIsPageComplete } from '../ui/parts/page-wave.ts';
import { PaneCoveredContext } from './pane-covered.ts';
import { isSwipeRailLayout, useSwipeRailLayout } from './use-swipe-rail-layout.ts';

const SwipeMotion = lazyPart('page', async () => (await import('./swipe-motion.tsx')).SwipeMotion);

/** Phones need it for their first page, others hardly ever. */
export function preloadSwipePane(): void {
  if (isSwipeRailLayout()) SwipeMotion.preload();
}

export interface SwipeRailPaneProps {
  /** The list beneath. */
  readonly underlay: ReactNode;
  readonly children: ReactNode;
  /** The list is uncovered. */
  readonly open: boolean;
  readonly onReveal: () => void;
  readonly onClose: () => void;
  /** False while there is nothing to cover the list with. */
  readonly canClose?: boolean;
}

/**
 * A page beside its list; on phones it lies over the list. Both are one tree: whoever turns a tablet or narrows a window
 * goes on with the same page.
 */
export function SwipeRailPane({ underlay, children, open, canClose = true, ...events }: SwipeRailPaneProps) {
  const swipes = useSwipeRailLayout();
  const below = useRef<HTMLDivElement>(null);
  const pane = useRef<HTMLDivElement>(null);
  /** Only a page that opens slides in, none that was there before. */
  const isOpening = useRef(true);
  useLayoutEffect(() => {
    isOpening.current = false;
  }, []);
  /** What the person did last, until the page has followed. */
  const [own, setOwn] = useState<boolean>();
  const [openBefore, setOpenBefore] = useState(open);
  if (open !== openBefore) {
    setOpenBefore(open);
    setOwn(undefined);
  }
  const isRevealed = own ?? open;
  const isAside = swipes && isRevealed;
  const isBelow = swipes && !isRevealed;
  // People read first: a list that is covered comes with the rest of the page, or with the finger that uncovers it.
  const isPageComplete = useIsPageComplete();
  const [hasList, setHasList] = useState(false);
  if (!hasList && (!isBelow || isPageComplete)) setHasList(true);
  return (
    <div className="contents swipes:relative swipes:block swipes:min-w-0 swipes:flex-1 swipes:overflow-hidden">
      <div
        ref={below}
        aria-hidden={isBelow}
        inert={isBelow}
        className={cn(
          'contents swipes:absolute swipes:inset-0 swipes:flex swipes:contain-[layout_paint]',
          isRevealed ? 'swipes:touch-list' : 'swipes:invisible',
          // The page slides in over its list.
          'data-entering:visible!',
        )}
      >
        {hasList && underlay}
      </div>
      <div
        ref={pane}
        inert={isAside}
        className={cn(
          'contents swipes:absolute swipes:inset-0 swipes:z-1 swipes:flex swipes:touch-list swipes:bg-background swipes:shadow-2xl swipes:contain-[layout_paint]',
          isRevealed && 'swipes:pointer-events-none swipes:invisible',
          'data-entering:animate-pane-in',
        )}
      >
        <PaneCoveredContext value={isAside}>{children}</PaneCoveredContext>
      </div>
      {swipes && (
        <OptionalPart>
          <Suspense>
            <SwipeMotion
              {...{ below, pane, isOpening, open, own, setOwn, canClose, ...events }}
              onUncover={() => setHasList(true)}
            />
          </Suspense>
        </OptionalPart>
      )}
    </div>
  );
}
