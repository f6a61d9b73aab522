// Anyone who can read a stream can also have relays delete its events, because readers share its key. So each account
// checks its own events and sends missing ones again.
import { deviceMs, nowSeconds, sleep } from '#src/core/clock.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { RESTORED_WRAP_LOCK } from '#src/core/names/locks.ts';
import { RESTORE_NOTES_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { sendToRelays } from '../rekey/send-key-rumor.ts';
import { isForgotten, noteLoss, noteReturn, type RestoreNote } from './restore-times.ts';
import { type OwedRumor, placeOfOwed, type RestoreContext, type RestorePart } from './types.ts';

/** At most twenty per minute, because relays send each one to all members. */
const GAP_MS = 3_000;
const MOST_AT_ONCE = 20;
const CALM_MS = 1_200_000;
const BUSY_MS = 60_000;

const notes = new KvPrefixMap<RestoreNote>({ prefix: RESTORE_NOTES_PREFIX });

/** Restores one type of events of a community while the page is open. */
export class PartRestorer<Owed extends OwedRumor> {
  readonly #name: string;
  readonly #part: RestorePart<Owed>;
  readonly #gapMs: number;
  /** Missing events by `placeOf`, and when they were found missing. */
  readonly #lost = new Map<string, { readonly thing: Owed; readonly atSecs: number }>();
  #nextCheckMs = 0;

  constructor(name: string, part: RestorePart<Owed>, gapMs = GAP_MS) {
    this.#name = name;
    this.#part = part;
    this.#gapMs = gapMs;
  }

  /**
   * Checks for missing events if it is time to, and restores those that are due. Resolves to the time of the next run.
   */
  async run(context: RestoreContext): Promise<number> {
    await notes.ready();
    if (deviceMs() >= this.#nextCheckMs) await this.#check(context);
    const due = [...this.#lost].filter(([place]) => (notes.get(place)?.dueMs ?? 0) <= deviceMs());
    if (due.length > 0) await this.#restore(context, due.slice(0, MOST_AT_ONCE));
    const dueMs = [...this.#lost.keys()].map((place) => notes.get(place)?.dueMs ?? 0);
    return dueMs.reduce((next, ms) => Math.min(next, ms), this.#nextCheckMs);
  }

  async #check(context: RestoreContext): Promise<void> {
    const { easilyRead = Infinity, findMissing, listOwed } = this.#part;
    const atSecs = nowSeconds();
    const { hasMore, owed } = await listOwed(context);
    const missing = (owed.length > 0 && (await findMissing(context, owed))) || [];
    // If one event is missing, others may be too.
    const waitMs = missing.length > 0 && hasMore ? BUSY_MS : CALM_MS * Math.max(1, owed.length / easilyRead);
    this.#nextCheckMs = deviceMs() + waitMs;
    for (const thing of missing) {
      const place = placeOfOwed(thing);
      this.#lost.set(place, { thing, atSecs });
      notes.set(place, noteLoss(notes.get(place), deviceMs(), Math.random()));
    }
    if (missing.length > 0) syncLog('restore', `${this.#name}: ${missing.length} of ${owed.length} on no relay`);
  }

  /**
   * Checks again first, because another device may have been faster. If sending fails, the next check finds the event
   * missing again.
   */
  async #restore(
    context: RestoreContext,
    due: readonly (readonly [place: string, { readonly thing: Owed; readonly atSecs: number }])[],
  ): Promise<void> {
    for (const [place] of due) this.#lost.delete(place);
    await this.#part.waitForTurn?.(context);
    const lostAtSecs = Math.min(...due.map(([, { atSecs }]) => atSecs));
    const things = due.map(([, { thing }]) => thing);
    const missing = await this.#part.findMissing(context, things, lostAtSecs);
    if (!missing) return;
    for (const thing of missing) await this.#send(context, thing);
    for (const [place] of due) notes.set(place, noteReturn(notes.get(place) ?? { losses: 1 }, deviceMs()));
  }

  /**
   * Uses a lock and a delay across all tabs. The wrap is created afterwards, so that a closed tab leaves none behind.
   */
  #send({ community, pool, signal }: RestoreContext, thing: Owed): Promise<unknown> {
    return withTabLock(RESTORED_WRAP_LOCK, async () => {
      await sleep(this.#gapMs, signal);
      const wrap = signal.aborted ? undefined : await thing.wrap();
      return wrap && sendToRelays(pool, community.relays, wrap);
    });
  }
}

/** Deletes notes about events that have been present for a long time. */
export async function forgetOldLosses(): Promise<void> {
  await notes.ready();
  for (const place of notes.ids()) {
    const note = notes.get(place);
    if (note && isForgotten(note, deviceMs())) notes.delete(place);
  }
}
