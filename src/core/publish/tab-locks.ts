// Locks for work that no two tabs may do at the same time. Where browsers don't offer shared locks, as on pages without
// HTTPS, they only apply within the page.

/** By lock name, a promise that settles when nothing holds the lock or waits for it. */
const inPage = new Map<string, Promise<unknown>>();

const tabLocks = (): LockManager | undefined => globalThis.navigator?.locks;

/** Runs jobs with the same lock name one at a time, in order. A failed job doesn't block the next ones. */
export function withTabLock<Result>(name: string, job: () => Promise<Result>): Promise<Result> {
  const locks = tabLocks();
  // The type of `request` loses the job's result type.
  if (locks) return locks.request(name, job) as Promise<Result>;
  const result = (inPage.get(name) ?? Promise.resolve()).then(job);
  extendInPage(name, result);
  return result;
}

/** Runs the job only if the lock is free. */
export async function ifTabLockIsFree(name: string, job: () => Promise<void>): Promise<void> {
  const locks = tabLocks();
  if (locks) await locks.request(name, { ifAvailable: true }, async (lock) => (lock ? job() : undefined));
  else if (!inPage.has(name)) await withTabLock(name, job);
}

/** Holds the lock until the work has settled, without delaying the work. Other tabs may hold it at the same time. */
export function holdTabLock(name: string, work: Promise<unknown>): void {
  const settled = work.then(
    () => {},
    () => {}, // The code that started the work gets the error.
  );
  const locks = tabLocks();
  // A page that is closing gets no locks and needs none.
  if (locks) locks.request(name, { mode: 'shared' }, () => settled).catch(() => {});
  else extendInPage(name, settled);
}

function extendInPage(name: string, work: Promise<unknown>): void {
  const held = Promise.allSettled([inPage.get(name), work]).then(() => {
    if (inPage.get(name) === held) inPage.delete(name);
  });
  inPage.set(name, held);
}
