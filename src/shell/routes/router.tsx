// The address of the page: what it is, how to change it, and links that change it without loading the program again.
import { createContext, use, useEffect, useLayoutEffect, useState, type ComponentProps, type ReactNode } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { goThroughPages, onPageEntry } from './history-steps.ts';

export interface Location {
  readonly pathname: string;
  /** With its "?", or empty. */
  readonly search: string;
  /** With its "#", or empty. */
  readonly hash: string;
  /** What the entry of the history carries. */
  readonly state: unknown;
  /** Tells entries of the history apart. */
  readonly key: string;
}

export type NavigationType = 'POP' | 'PUSH' | 'REPLACE';

export interface NavigateOptions {
  /** Takes the place of the entry that is there. */
  readonly replace?: boolean | undefined;
  readonly state?: unknown;
}

export interface NavigateFunction {
  /** Leads to an address of the program, beginning with its "/". */
  (to: string, options?: NavigateOptions): void | Promise<void>;
  /** Goes so many steps through the history; back with a negative number. */
  (steps: number): void | Promise<void>;
}

export interface RouterState {
  readonly location: Location;
  readonly navigationType: NavigationType;
}

/** How an entry of the history keeps its state. Tabs live longer than a version of the program. */
interface EntryState {
  readonly usr?: unknown;
  readonly key?: string;
  /** Its place among the program's entries. */
  readonly idx?: number;
}

export const RouterContext = createContext<RouterState | undefined>(undefined);
export const NavigateContext = createContext<NavigateFunction | undefined>(undefined);
/** What the shown page is about, where its address names it. */
export const PageIdContext = createContext('');

export const useLocation = (): Location => inRouter(use(RouterContext)).location;
/** How the person came here. */
export const useNavigationType = (): NavigationType => inRouter(use(RouterContext)).navigationType;
/** The function never changes. */
export const useNavigate = (): NavigateFunction => inRouter(use(NavigateContext));
export const usePageId = (): string => use(PageIdContext);

function inRouter<Value>(value: Value | undefined): Value {
  if (value === undefined) throw new Error('This component stands outside of the router');
  return value;
}

/** Follows the address of the browser. */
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
    // A step that only closed something is no news of the address.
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

/** Texts of others can be part of an address, and one that begins with two slashes would name another site. */
const ownAddress = (to: string): string => `/${to.replace(/^[\s/\\]+/, '')}`;

/** Leads on as soon as it is drawn. */
export function Navigate({ to, replace, state }: { readonly to: string } & NavigateOptions) {
  const navigate = useNavigate();
  const { pathname } = useLocation();
  // Drawn again at another address it leads on from there too.
  useEffect(() => void navigate(to, { replace, state }), [navigate, pathname, replace, state, to]);
  return null;
}

interface Way {
  readonly from: string;
  readonly to: string;
}

/** `go` leads to the address, now or a moment later. */
type FollowWay = (way: Way, go: () => void) => void;

const AT_ONCE: FollowWay = (_, go) => go();
let followWay = AT_ONCE;

/** Until released, `follow` takes people where links and buttons lead, and may show them something first. */
export function takeOverWays(follow: FollowWay): Release {
  followWay = follow;
  return () => {
    if (followWay === follow) followWay = AT_ONCE;
  };
}

interface LinkProps extends Omit<ComponentProps<'a'>, 'href'> {
  readonly to: string;
  readonly state?: unknown;
  /** Called together with the change of the address, and not for a link that is opened elsewhere. */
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
