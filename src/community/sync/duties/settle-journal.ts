// Whoever changes roles or bans somebody has to see to it that the keys follow. The page can be closed before that, so
// the device remembers what was there before the change.
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { settleJournalName } from '#src/core/names/kv-prefixes.ts';
import { deleteFolded, readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { isFoldedControlState } from '../control/fold-control.ts';

/** Something is owed, and nobody knows what was there before. */
const EVERYTHING = { everything: true } as const;

export interface SettleRun {
  /** A change of this device is still to be followed up. */
  readonly settle: boolean;
  /** The state before the oldest of these changes. */
  readonly from?: ControlState;
}

export class SettleJournal {
  readonly #name: string;
  #isRunning = false;
  #isStored = false;
  /** The first change during a run, and whether there was one of which nothing is known. */
  #owed: ControlState | undefined;
  #owesEverything = false;

  constructor(communityId: CommunityId) {
    this.#name = settleJournalName(communityId);
  }

  /** `before`: the state that the change has replaced. */
  async owe(before?: ControlState): Promise<void> {
    if (this.#isRunning) {
      if (before) this.#owed ??= before;
      else this.#owesEverything = true;
    } else if (!before) await writeFolded(this.#name, EVERYTHING);
    // The oldest state tells the most.
    else if ((await readFolded(this.#name)) === undefined) await writeFolded(this.#name, before);
  }

  async begin(): Promise<SettleRun> {
    this.#isRunning = true;
    const stored = await readFolded<unknown>(this.#name);
    this.#isStored = stored !== undefined;
    return { settle: this.#isStored, ...(isFoldedControlState(stored) && { from: stored }) };
  }

  /** True when something was owed meanwhile: there has to be another run. */
  async end(isComplete: boolean): Promise<boolean> {
    if (isComplete && this.#isStored) await deleteFolded(this.#name);
    // Not before: a change in that moment would go with what is deleted.
    this.#isRunning = false;
    const [owed, owesEverything] = [this.#owed, this.#owesEverything];
    this.#owed = undefined;
    this.#owesEverything = false;
    if (owesEverything) await this.owe();
    else if (owed) await this.owe(owed);
    return owesEverything || owed !== undefined;
  }
}
