// The browser's history has one entry per page, followed by a guard entry for each open overlay: Back then removes a
// guard, and its overlay closes. Moving through the history is asynchronous, and navigation has to wait for it, because
// otherwise the move would remove the new page.

interface GuardState {
  /** The number of guards up to and including this entry. */
  readonly sarvikBackGuard?: unknown;
}

/** A time limit, because the browser may never report the move. */
const SETTLE_MS = 1_000;

let underway: ReturnType<typeof setTimeout> | undefined;
let waiting: (() => void)[] = [];

/** The number of guards on top of the current page's entry. */
export function guardCount(): number {
  const { sarvikBackGuard } = (history.state as GuardState | null) ?? {};
  return typeof sarvikBackGuard === 'number' ? sarvikBackGuard : 0;
}

export function setGuardCount(count: number): void {
  const surplus = guardCount() - count;
  if (surplus > 0) go(-surplus);
  for (let next = guardCount() + 1; next <= count; next++) {
    history.pushState({ ...(history.state as GuardState | null), sarvikBackGuard: next }, '');
  }
}

export const isStepUnderway = (): boolean => underway !== undefined;

/** Runs the action when the history is at the page's own entry, which is usually immediately. */
export function onPageEntry(action: () => void): void {
  if (underway === undefined && guardCount() > 0) setGuardCount(0);
  if (underway === undefined) action();
  else waiting.push(() => onPageEntry(action));
}

/** Moves by this number of pages, regardless of open overlays. */
export const goThroughPages = (steps: number): void => onPageEntry(() => go(steps));

function go(steps: number): void {
  const settle = () => {
    clearTimeout(underway);
    removeEventListener('popstate', settle);
    underway = undefined;
    const actions = waiting;
    waiting = [];
    for (const action of actions) action();
  };
  // Registered here, so that other `popstate` listeners run before the move counts as finished.
  addEventListener('popstate', settle);
  underway = setTimeout(settle, SETTLE_MS);
  history.go(steps);
}
