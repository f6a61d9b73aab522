import { deviceMs, sleep } from '#src/core/clock.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { restoringLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { readDissolvedAt } from '../control/dissolution.ts';
import { foldKnownControl } from '../control/fold-control.ts';
import { announcements } from './announcements.ts';
import { controlEntries } from './control-entries.ts';
import { ownWritings } from './own-writings.ts';
import { forgetOldLosses, PartRestorer } from './part-restorer.ts';
import type { RestoreContext } from './types.ts';

/** Everything that somebody waits for comes first. */
const FIRST_MS = 60_000;
const SHORTEST_MS = 30_000;
/** The device's clock can be set, and computers sleep. */
const LONGEST_MS = 1_200_000;

type Surroundings = Omit<RestoreContext, 'control' | 'signal'>;

/**
 * Looks after what the account has written in a community. `now` gives what holds at the moment. One tab does it; when that is
 * closed, the next one goes on.
 */
export function startRestoring(idHex: CommunityId, now: () => Surroundings | undefined): Release {
  const over = new AbortController();
  const { signal } = over;
  const run = async () => {
    await forgetOldLosses();
    const restorer = new CommunityRestorer(idHex);
    let nextMs = deviceMs() + FIRST_MS;
    while (!signal.aborted) {
      const waitMs = Math.min(LONGEST_MS, Math.max(SHORTEST_MS, nextMs - deviceMs()));
      await sleep(waitMs * (1 + Math.random() / 2), signal);
      nextMs = deviceMs() + FIRST_MS;
      // Relays are not to be asked for all communities at once.
      await runSerialByKey('restoring', async () => {
        const surroundings = signal.aborted ? undefined : now();
        if (surroundings) nextMs = await restorer.run({ ...surroundings, signal });
      }).catch(() => {}); // The next round tries again.
    }
  };
  void withTabLock(restoringLock(idHex), run);
  return () => over.abort();
}

export class CommunityRestorer {
  readonly #parts: readonly Pick<PartRestorer<never>, 'run'>[];

  constructor(idHex: CommunityId, gapMs?: number) {
    const name = idHex.slice(0, 8);
    // Without the entries nobody who comes finds anything else.
    this.#parts = [
      new PartRestorer(`${name} entries`, controlEntries, gapMs),
      new PartRestorer(`${name} new keys`, announcements, gapMs),
      new PartRestorer(`${name} own`, ownWritings, gapMs),
    ];
  }

  /** Resolves to when there is something to do again, by the device's clock. */
  async run(surroundings: Omit<RestoreContext, 'control'>): Promise<number> {
    const { community, me } = surroundings;
    const control = await foldKnownControl(community);
    const isOver = (await readDissolvedAt(community.idHex)) !== undefined;
    if (!control || control.incomplete.size > 0 || control.banned.has(me) || isOver) return deviceMs() + FIRST_MS;
    const next: number[] = [];
    for (const part of this.#parts) next.push(await part.run({ ...surroundings, control }));
    return Math.min(...next);
  }
}
