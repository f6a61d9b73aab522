// When a member changes roles or bans someone, the keys have to follow. The page may be closed before that, so the
// device stores the state from before the change. The journal is shared by all tabs; whichever completes the changes
// removes them. Each account has its own, because another one may not be allowed to change the keys, and would find
// nothing to do.
import { randomId } from '#src/accounts/signers/random-id.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import {
  formerSettleJournal,
  formerSettleMarks,
  settleJournalName,
  settleMarksPrefix,
} from '#src/core/names/kv-prefixes.ts';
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
  /** Entries of older builds don't name an account, so they count for each. */
  readonly #formerName: string;
  readonly #formerMarksPrefix: string;
  /** The changes that the current run follows up. */
  #marks: readonly string[] = [];

  constructor(communityId: CommunityId, pubkey: Pubkey) {
    this.#name = settleJournalName(communityId, pubkey);
    this.#marksPrefix = settleMarksPrefix(communityId, pubkey);
    this.#formerName = formerSettleJournal(communityId);
    this.#formerMarksPrefix = formerSettleMarks(communityId);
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
    const stored = (await readFolded<unknown>(this.#name)) ?? (await readFolded<unknown>(this.#formerName));
    const isOwed = this.#marks.length > 0 || stored !== undefined;
    return { settle: isOwed, ...(isFoldedControlState(stored) && { from: stored }) };
  }

  /** Resolves to `true` if changes were added in the meantime, so that another run is needed. */
  async end(isComplete: boolean): Promise<boolean> {
    const { kv } = getLocalDb();
    if (isComplete) await Promise.all(this.#marks.map((mark) => kv.delete(mark)));
    const left = await this.#listMarks();
    if (isComplete && left.length === 0) await Promise.all([this.#name, this.#formerName].map(deleteFolded));
    return left.some((mark) => !this.#marks.includes(mark));
  }

  async #listMarks(): Promise<readonly string[]> {
    const marks = (await getLocalDb().kv.list({ prefix: this.#formerMarksPrefix })).map(({ key }) => key);
    const isFormer = (mark: string) => !mark.slice(this.#formerMarksPrefix.length).includes(':');
    return marks.filter((mark) => mark.startsWith(this.#marksPrefix) || isFormer(mark));
  }
}
