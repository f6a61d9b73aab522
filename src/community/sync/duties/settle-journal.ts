// When a member changes roles or bans someone, the keys have to follow. The page may be closed before that, so the
// device stores the state from before the change. The journal is shared by all tabs; whichever completes the changes
// removes them.
import { randomId } from '#src/accounts/signers/random-id.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { settleJournalName, settleMarksPrefix } from '#src/core/names/kv-prefixes.ts';
import { deleteFolded, readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import { isFoldedControlState } from '../control/fold-control.ts';

export interface SettleRun {
  /** Whether this device has changes that still have to be followed up. */
  readonly settle: boolean;
  /** The state before the oldest of these changes. */
  readonly from?: ControlState;
}

export class SettleJournal {
  readonly #name: string;
  readonly #marksPrefix: string;
  /** The changes that the current run follows up. */
  #marks: readonly string[] = [];

  constructor(communityId: CommunityId) {
    this.#name = settleJournalName(communityId);
    this.#marksPrefix = settleMarksPrefix(communityId);
  }

  /** `before`: the state before the change. */
  async owe(before?: ControlState): Promise<void> {
    const marking = getLocalDb().kv.set(this.#marksPrefix + randomId(), true);
    // Keep the oldest state, which covers all later changes.
    if (before && (await readFolded(this.#name)) === undefined) await writeFolded(this.#name, before);
    await marking;
  }

  async begin(): Promise<SettleRun> {
    this.#marks = await this.#listMarks();
    const stored = await readFolded<unknown>(this.#name);
    const isOwed = this.#marks.length > 0 || stored !== undefined;
    return { settle: isOwed, ...(isFoldedControlState(stored) && { from: stored }) };
  }

  /** Resolves to `true` if changes were added in the meantime, so that another run is needed. */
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
