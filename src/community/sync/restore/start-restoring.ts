import { deviceMs } from '#src/core/clock.ts';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { readDissolvedAt } from '../control/dissolution.ts';
import { foldKnownControl } from '../control/fold-control.ts';
import { announcements } from './announcements.ts';
import { controlEntries } from './control-entries.ts';
import { checkInOneTab, FIRST_MS } from './check-in-one-tab.ts';
import { earlyPool } from './early-pool.ts';
import { ownWritings } from './own-writings.ts';
import { forgetOldLosses, PartRestorer } from './part-restorer.ts';
import type { RestoreContext } from './types.ts';

type Surroundings = Omit<RestoreContext, 'control' | 'signal'>;

/** Maintains what the account has written in a community. `now`: returns the current data. */
export function startRestoring(idHex: CommunityId, now: () => Surroundings | undefined): Release {
  const restorer = new CommunityRestorer(idHex);
  // Separately for each account on this device, because each restores what it has written itself.
  return checkInOneTab(`${idHex} ${getActivePubkey()}`, (signal, isOverdue) =>
    // Limits relay requests to one community at a time.
    runSerialByKey('restoring', async () => {
      await forgetOldLosses();
      const surroundings = signal.aborted ? undefined : now();
      if (!surroundings) return deviceMs() + FIRST_MS;
      const { pool } = surroundings;
      return restorer.run({ ...surroundings, pool: isOverdue ? earlyPool(pool) : pool, signal });
    }),
  );
}

export class CommunityRestorer {
  readonly #parts: readonly Pick<PartRestorer<never>, 'run'>[];

  constructor(idHex: CommunityId, gapMs?: number) {
    const name = idHex.slice(0, 8);
    // The control entries come first, because newcomers can't find anything without them.
    this.#parts = [
      new PartRestorer(`${name} entries`, controlEntries, gapMs),
      new PartRestorer(`${name} new keys`, announcements, gapMs),
      new PartRestorer(`${name} own`, ownWritings, gapMs),
    ];
  }

  /** Resolves to the time of the next run, in device time. */
  async run(surroundings: Omit<RestoreContext, 'control'>): Promise<number> {
    const { community, me } = surroundings;
    const control = await foldKnownControl(community);
    const isDissolved = (await readDissolvedAt(community.idHex)) !== undefined;
    if (!control || control.incomplete.size > 0 || control.banned.has(me) || isDissolved) return deviceMs() + FIRST_MS;
    const next: number[] = [];
    for (const part of this.#parts) next.push(await part.run({ ...surroundings, control }));
    return Math.min(...next);
  }
}
