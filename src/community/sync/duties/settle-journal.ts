// Whoever changes roles or bans somebody has to see to it that the keys follow. The page can be closed before that, so the
// device remembers what was there before the change. All tabs share this: whichever follows the changes up takes them off.
import { randomId } from '#src/accounts/signers/random-id.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { settleJournalName, settleMarksPrefix } from '#src/core/names/kv-prefixes.ts';
import { deleteFolded, readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { isFoldedControlState } from '../control/fold-control.ts';

export interface SettleRun {
  /** A change of this device is still to be followed up. */
  readonly settle: boolean;
  /** The state before the oldest of these changes. */
  readonly from?: ControlState;
}

export class SettleJournal {
  readonly #name: string;
  readonly #marksPrefix: string;
  /** The changes that the present run is about. */
  #marks: readonly string[] = [];

  constructor(communityId: CommunityId) {
    this.#name = settleJournalName(communityId);
    this.#marksPrefix = settleMarksPrefix(communityId);
  }

  /** `before`: the state that the change replaces. */
  async owe(before?: ControlState): Promise<void> {
    const marking = getLocalDb().kv.set(this.#marksPrefix + randomId(), true);
    // The oldest state tells the most.
    if (before && (await readFolded(this.#name)) === undefined) await writeFolded(this.#name, before);
    await marking;
  }

  async begin(): Promise<SettleRun> {
    this.#marks = await this.#listMarks();
    const stored = await readFolded<unknown>(this.#name);
    const isOwed = this.#marks.length > 0 || stored !== undefined;
    return { settle: isOwed, ...(isFoldedControlState(stored) && { from: stored }) };
  }

  /** True when something was owed meanwhile: there has to be another run. */
  async end(isComplete: boolean): Promise<boolean> {
    const { kv } = getLocalDb();
    if (isComplete) await Promise.all(this.#marks.map((mark) => kv.delete(mark)));
    const left = await this.#listMarks();
    if (isComplete && left.length === 0) await deleteFolded(this.#name);
    return left.some((mark) => !this.#marks.includes(mark));
  }

  async #listMarks(): Promise<readonly string[]> {
    return (await getLocalDb().kv.list({ prefix: this.#marksPrefix })).map(({ key }) => key);
  }
}
