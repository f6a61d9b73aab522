'use no memo';

import { Suspense, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { cn } from '../ui/cn.ts';
import { lazyPart } from '../ui/parts/lazy-part.tsx';
import { OptionalPart } from '../ui/parts/optional-part.tsx';
import { useIsPageComplete } from '../ui/parts/page-wave.ts';
import { PaneCoveredContext } from './pane-covered.ts';
import { isSwipeRailLayout, useSwipeRailLayout } from './use-swipe-rail-layout.ts';

const SwipeMotion = lazyPart('page', async () => (await import('./swipe-motion.tsx')).SwipeMotion);

/** Phones need this code for their first page; other devices hardly ever. */
export function preloadSwipePane(): void {
  if (isSwipeRailLayout()) SwipeMotion.preload();
}

export interface SwipeRailPaneProps {
  /** The list beneath the page. */
  readonly underlay: ReactNode;
  readonly children: ReactNode;
  /** The list is uncovered. */
  readonly open: boolean;
  readonly onReveal: () => void;
  readonly onClose: () => void;
  /** False if there is no page that could cover the list. */
  readonly canClose?: boolean;
}

/**
 * A page beside its list, or on phones above it. Both layouts use the same tree, so that rotating a tablet or resizing
 * the window preserves the page.
 */
export function SwipeRailPane({ underlay, children, open, canClose = true, ...events }: SwipeRailPaneProps) {
  const swipes = useSwipeRailLayout();
  const below = useRef<HTMLDivElement>(null);
  const pane = useRef<HTMLDivElement>(null);
  /** Only a newly opened page slides in. */
  const isOpening = useRef(true);
  useLayoutEffect(() => {
    isOpening.current = false;
  }, []);
  /** The user's last action, until the page has followed it. */
  const [userChoice, setUserChoice] = useState<boolean>();
  const [openBefore, setOpenBefore] = useState(open);
  if (open !== openBefore) {
    setOpenBefore(open);
    setUserChoice(undefined);
  }
  const isRevealed = userChoice ?? open;
  const isAside = swipes && isRevealed;
  const isBelow = swipes && !isRevealed;
  // A covered list is mounted after the visible page is complete, or when a drag uncovers it.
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
          // Visible while the page slides in over it.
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
              {...{ below, pane, isOpening, open, userChoice, setUserChoice, canClose, ...events }}
              onUncover={() => setHasList(true)}
            />
          </Suspense>
        </OptionalPart>
      )}
    </div>
  );
}
