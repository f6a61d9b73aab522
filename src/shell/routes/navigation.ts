import { createContext, useState, useRef, useInsertionEffect, type RefObject } from 'react';
import { useNavigate, type Location, type NavigateFunction } from 'react-router';

/** For code that must not draw again with each change of the address: both always hold what is current. */
export interface RouteNavigation {
  readonly location: RefObject<Location>;
  readonly navigate: RefObject<NavigateFunction>;
}

/** Null outside the router. */
export const RouteNavigationContext = createContext<RouteNavigation | null>(null);

/** As `useNavigate`, but the function never changes, so that callbacks and effects can keep it. */
export function useStableNavigate(): NavigateFunction {
  const navigate = useNavigate();
  const latest = useRef(navigate);
  useInsertionEffect(() => {
    latest.current = navigate;
  }, [navigate]);
  const [stable] = useState(
    () => ((...args: Parameters<NavigateFunction>) => latest.current(...args)) as NavigateFunction,
  );
  return stable;
}

/** Whether the tab has an older page of the program to go back to. */
export const hasPageBefore = (): boolean => ((history.state as { idx?: number } | null)?.idx ?? 0) > 0;

/** One page back; a tab that was opened on this very page goes to the fallback instead of leaving the program. */
export function useBackOrHome(fallback = '/'): () => void {
  const navigate = useStableNavigate();
  return () => (hasPageBefore() ? void navigate(-1) : void navigate(fallback, { replace: true }));
}
