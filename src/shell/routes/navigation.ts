import { createContext, type RefObject } from 'react';
import { useNavigate, type Location, type NavigateFunction } from './router.tsx';

/** For code that must not render again when the URL changes: both refs always hold the current value. */
export interface RouteNavigation {
  readonly location: RefObject<Location>;
  readonly navigate: RefObject<NavigateFunction>;
}

/** Null outside the router. */
export const RouteNavigationContext = createContext<RouteNavigation | null>(null);

/** Whether the tab's history has an earlier page of the app. */
export const hasPageBefore = (): boolean => ((history.state as { idx?: number } | null)?.idx ?? 0) > 0;

/** Goes back one page. If the tab was opened on this page, goes to the fallback instead of leaving the app. */
export function useBackOrHome(fallback = '/'): () => void {
  const navigate = useNavigate();
  return () => (hasPageBefore() ? void navigate(-1) : void navigate(fallback, { replace: true }));
}
