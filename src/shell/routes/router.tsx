// The app's router: reads and changes the URL, and renders links that navigate without reloading.
import { createContext, use, useEffect, useLayoutEffect, useState, type ComponentProps, type ReactNode } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { goThroughPages, onPageEntry } from './history-steps.ts';

export interface Location {
  readonly pathname: string;
  /** Including the "?", or empty. */
  readonly search: string;
  /** Including the "#", or empty. */
  readonly hash: string;
  /** The state of the history entry. */
  readonly state: unknown;
  /** Identifies the history entry. */
  readonly key: string;
}

export type NavigationType = 'POP' | 'PUSH' | 'REPLACE';

export interface NavigateOptions {
  /** Replaces the current history entry. */
  readonly replace?: boolean | undefined;
  readonly state?: unknown;
}

export interface NavigateFunction {
  /** Navigates to a path within the app, beginning with "/". */
  (to: string, options?: NavigateOptions): void | Promise<void>;
  /** Moves by this number of history entries; negative numbers go back. */
  (steps: number): void | Promise<void>;
}

export interface RouterState {
  readonly location: Location;
  readonly navigationType: NavigationType;
}

/** The format of the state in history entries. It must stay compatible, because tabs outlive versions of the app. */
interface EntryState {
  readonly usr?: unknown;
  readonly key?: string;
  /** The index among the app's history entries. */
  readonly idx?: number;
}

export const RouterContext = createContext<RouterState | undefined>(undefined);
export const NavigateContext = createContext<NavigateFunction | undefined>(undefined);
/** The id in the current page's path, if any. */
export const PageIdContext = createContext('');

export const useLocation = (): Location => inRouter(use(RouterContext)).location;
/** How the current page was reached. */
export const useNavigationType = (): NavigationType => inRouter(use(RouterContext)).navigationType;
/** The function keeps its identity. */
export const useNavigate = (): NavigateFunction => inRouter(use(NavigateContext));
export const usePageId = (): string => use(PageIdContext);

function inRouter<Value>(value: Value | undefined): Value {
  if (value === undefined) throw new Error('This component stands outside of the router');
  return value;
}

/** Follows the browser's URL. */
export function BrowserRouter({ children }: { readonly children: ReactNode }) {
  const [router, setRouter] = useState<RouterState>(() => {
    if (entryState().idx === undefined) history.replaceState({ ...entryState(), idx: 0 }, '');
    return stateAfter('POP');
  });
  const [navigate] = useState(() => (to: string | number, options?: NavigateOptions) => {
    if (typeof to === 'number') goThroughPages(to);
    else {
      const go = () => onPageEntry(() => setRouter(stateAfter(moveTo(ownAddress(to), options))));
      const { pathname, search, hash } = window.location;
      if (options?.replace) go();
      else followWay({ from: pathname + search + hash, to: ownAddress(to) }, go);
    }
  });
  useLayoutEffect(() => {
    // Ignores moves that only closed an overlay.
    const onPop = () => setRouter((before) => (isShown(before.location) ? before : stateAfter('POP')));
    window.addEventListener('popstate', onPop);
    return () => window.removeEventListener('popstate', onPop);
  }, []);
  return (
    <NavigateContext value={navigate}>
      <RouterContext value={router}>{children}</RouterContext>
    </NavigateContext>
  );
}

const entryState = (): EntryState => (history.state as EntryState | null) ?? {};

function stateAfter(navigationType: NavigationType): RouterState {
  const { pathname, search, hash } = window.location;
  const { usr = null, key = 'default' } = entryState();
  return { location: { pathname, search, hash, state: usr, key }, navigationType };
}

function isShown({ pathname, search, hash, key }: Location): boolean {
  const { location } = window;
  const isSameAddress = pathname === location.pathname && search === location.search && hash === location.hash;
  return isSameAddress && key === (entryState().key ?? 'default');
}

function moveTo(address: string, { replace = false, state = null }: NavigateOptions = {}): NavigationType {
  const idx = (entryState().idx ?? 0) + (replace ? 0 : 1);
  const entry: EntryState = { usr: state, key: Math.random().toString(36).slice(2, 10), idx };
  if (replace) history.replaceState(entry, '', address);
  else history.pushState(entry, '', address);
  return replace ? 'REPLACE' : 'PUSH';
}

/** Paths can contain other people's text. A path with two leading slashes would lead to another site. */
const ownAddress = (to: string): string => `/${to.replace(/^[\s/\\]+/, '')}`;

/** Redirects when mounted. */
export function Navigate({ to, replace, state }: { readonly to: string } & NavigateOptions) {
  const navigate = useNavigate();
  const { pathname } = useLocation();
  // `pathname` is a dependency, so that it redirects again if the URL changes while it is mounted.
  useEffect(() => void navigate(to, { replace, state }), [navigate, pathname, replace, state, to]);
  return null;
}

interface Way {
  readonly from: string;
  readonly to: string;
}

/** `go` performs the navigation and may be called later. */
type FollowWay = (way: Way, go: () => void) => void;

const AT_ONCE: FollowWay = (_, go) => go();
let followWay = AT_ONCE;

/** Until released, `follow` controls navigation by links and buttons, for instance to show something first. */
export function takeOverWays(follow: FollowWay): Release {
  followWay = follow;
  return () => {
    if (followWay === follow) followWay = AT_ONCE;
  };
}

interface LinkProps extends Omit<ComponentProps<'a'>, 'href'> {
  readonly to: string;
  readonly state?: unknown;
  /** Called when the link navigates, but not if it is opened in a new tab. */
  readonly onFollow?: (() => void) | undefined;
}

export function Link({ to, state, onClick, onFollow, children, ...props }: LinkProps) {
  const navigate = useNavigate();
  const { pathname, search, hash } = useLocation();
  const from = pathname + search + hash;
  const address = ownAddress(to);
  return (
    <a
      {...props}
      href={address}
      onClick={(event) => {
        onClick?.(event);
        const opensElsewhere = event.metaKey || event.altKey || event.ctrlKey || event.shiftKey;
        if (event.defaultPrevented || event.button !== 0 || opensElsewhere || (props.target ?? '_self') !== '_self')
          return;
        event.preventDefault();
        followWay({ from, to: address }, () => {
          onFollow?.();
          void navigate(address, { state, replace: address === from });
        });
      }}
    >
      {children}
    </a>
  );
}
