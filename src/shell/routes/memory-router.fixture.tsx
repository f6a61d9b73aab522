import { useState, type ReactNode } from 'react';
import { NavigateContext, RouterContext, type Location, type NavigateFunction, type RouterState } from './router.tsx';

interface MemoryRouterProps {
  readonly initialEntries?: readonly string[];
  readonly children: ReactNode;
}

/** A router with its own in-memory location, which leaves that of the test page alone. */
export function MemoryRouter({ initialEntries = ['/'], children }: MemoryRouterProps) {
  const [{ entries, at, navigationType }, setHistory] = useState(() => ({
    entries: initialEntries.map((to) => locationOf(to)),
    at: initialEntries.length - 1,
    navigationType: 'POP' as RouterState['navigationType'],
  }));
  const [navigate] = useState<NavigateFunction>(
    () => (to: string | number, options?: { readonly replace?: boolean; readonly state?: unknown }) =>
      setHistory((before) => {
        if (typeof to === 'number') return { ...before, at: Math.max(0, before.at + to), navigationType: 'POP' };
        const next = before.at + (options?.replace ? 0 : 1);
        const kept = before.entries.slice(0, next);
        return {
          entries: [...kept, locationOf(to, options?.state)],
          at: next,
          navigationType: options?.replace ? 'REPLACE' : 'PUSH',
        };
      }),
  );
  return (
    <NavigateContext value={navigate}>
      <RouterContext value={{ location: entries[at]!, navigationType }}>{children}</RouterContext>
    </NavigateContext>
  );
}

let count = 0;

function locationOf(to: string, state: unknown = null): Location {
  const { pathname, search, hash } = new URL(to, 'http://localhost');
  return { pathname, search, hash, state, key: `entry ${++count}` };
}
