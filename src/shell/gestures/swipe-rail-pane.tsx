import type { ReactNode } from 'react';
import { lazyPart } from '../ui/parts/lazy-part.tsx';
import { isSwipeRailLayout, useSwipeRailLayout } from './use-swipe-rail-layout.ts';

const SwipePane = lazyPart('page', async () => (await import('./swipe-pane.tsx')).SwipePane);

/** Phones need it for their first page, others hardly ever. */
export function preloadSwipePane(): void {
  if (isSwipeRailLayout()) SwipePane.preload();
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

/** A page beside its list; on phones it lies over the list. */
export function SwipeRailPane(props: SwipeRailPaneProps) {
  if (useSwipeRailLayout()) return <SwipePane {...props} />;
  return (
    <>
      {props.underlay}
      {props.children}
    </>
  );
}
