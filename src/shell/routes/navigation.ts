import { createContext, type RefObject } from 'react';
import { useNavigate, type Location, type NavigateFunction } from './router.tsx';

/** For code that must not draw again with each change of the address: both always hold what is current. */
export interface RouteNavigation {
  readonly location: RefObject<Location>;
  readonly navigate: RefObject<NavigateFunction>;
}

/** Null outside the router. */
export const RouteNavigationContext = createContext<RouteNavigation | null>(null);

/** Whether the tab has an older page of the program to go back to. */
export const hasPageBefore = (): boolean => ((history.state as { idx?: number } | null)?.idx ?? 0) > 0;

/** One page back; a tab that was opened on this very page goes to the fallback instead of leaving the program. */
export function useBackOrHome(fallback = '/'): () => void {
  const navigate = useNavigate();
  return () => (hasPageBefore() ? void navigate(-1) : void navigate(fallback, { replace: true }));
}
