// Menus of the last messages must not cover the composer below them.
import { createContext, useContext, type RefObject } from 'react';
import { MENU_EDGE_PX } from '#src/shell/ui/menus/menu-look.ts';

type ComposerAnchor = RefObject<HTMLElement | null>;

const ComposerAnchorContext = createContext<ComposerAnchor>({ current: null });

/** Provides the ref that a chat view has attached to its composer. */
export const ComposerAnchorProvider = ComposerAnchorContext;

export const useComposerAnchor = (): ComposerAnchor => useContext(ComposerAnchorContext);

/** The distances that a menu opened now must keep from the edges of the window. */
export function composerCollisionPadding({ current: composer }: ComposerAnchor) {
  const below = composer ? Math.max(0, innerHeight - composer.getBoundingClientRect().top) : 0;
  return { top: MENU_EDGE_PX, right: MENU_EDGE_PX, bottom: Math.max(MENU_EDGE_PX, below), left: MENU_EDGE_PX };
}
