// The browser's history has an entry for each page, and over it a guard for each thing that is open there: Back then takes
// a guard, and what it stood for closes. Steps through the history take a moment. Whoever wants to go somewhere else
// meanwhile has to wait, or the step would take the new page away.

interface GuardState {
  /** How many guards there are, with this one. */
  readonly sarvikBackGuard?: unknown;
}

/** The browser may never report a step. */
const SETTLE_MS = 1_000;

let underway: ReturnType<typeof setTimeout> | undefined;
let waiting: (() => void)[] = [];

/** Over the entry of the open page. */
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

/** Runs when the history stands at the entry of the page itself, which mostly is at once. */
export function onPageEntry(action: () => void): void {
  if (underway === undefined && guardCount() > 0) setGuardCount(0);
  if (underway === undefined) action();
  else waiting.push(() => onPageEntry(action));
}

/** Goes so many pages through the history, whatever is open. */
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
  // Whoever follows the history hears of the step before it counts as done.
  addEventListener('popstate', settle);
  underway = setTimeout(settle, SETTLE_MS);
  history.go(steps);
}
