// Work that no two tabs may do at the same time. Where browsers give no shared locks, as on pages without HTTPS, order
// is kept within the page.

/** By name: settles when everything that holds the lock or waits for it is done. */
const inPage = new Map<string, Promise<unknown>>();

const tabLocks = (): LockManager | undefined => globalThis.navigator?.locks;

/** Jobs of one name run one at a time, in the order in which they came. One that fails holds up none behind it. */
export function withTabLock<Result>(name: string, job: () => Promise<Result>): Promise<Result> {
  const locks = tabLocks();
  // The type of `request` loses what the job returns.
  if (locks) return locks.request(name, job) as Promise<Result>;
  const result = (inPage.get(name) ?? Promise.resolve()).then(job);
  extendInPage(name, result);
  return result;
}

/** Runs the job only if nobody holds the lock. */
export async function ifTabLockIsFree(name: string, job: () => Promise<void>): Promise<void> {
  const locks = tabLocks();
  if (locks) await locks.request(name, { ifAvailable: true }, async (lock) => (lock ? job() : undefined));
  else if (!inPage.has(name)) await withTabLock(name, job);
}

/** Keeps the lock until the work has settled, without waiting for it: others may be doing the same. */
export function holdTabLock(name: string, work: Promise<unknown>): void {
  const settled = work.then(
    () => {},
    () => {}, // Whoever began the work hears of it.
  );
  const locks = tabLocks();
  // A page that is going away gets no locks, and needs none.
  if (locks) locks.request(name, { mode: 'shared' }, () => settled).catch(() => {});
  else extendInPage(name, settled);
}

function extendInPage(name: string, work: Promise<unknown>): void {
  const held = Promise.allSettled([inPage.get(name), work]).then(() => {
    if (inPage.get(name) === held) inPage.delete(name);
  });
  inPage.set(name, held);
}
