// A new community's control entries. Nothing can be rendered until they are folded, and storing thousands of them takes
// a while, so they are passed on first.
import { sleep } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { ListenersByKey } from '#src/core/listeners.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { OpenedRumorRow, PlainRumor } from '#src/community/protocol/types.ts';
import { asStoredRumor } from '../../store/community-store.ts';
import { expectControlSnapshot } from '../../store/control-snapshot-marks.ts';
import { expectedControl } from '../../store/expected-control.ts';
import { collectForFold } from '../folding/control-folder.ts';
import type { Verdict } from '../../opening/opened-wraps.ts';
import { openAll, type OpenedWraps, sortVerdicts } from './open-wraps.ts';
import type { PlaneScope } from './plane-scope.ts';

/** How long entries may wait, because the next page can take long. */
const HOLD_MS = 1_000;
/** How many wraps of an incomplete page are opened at a time. Enough for all workers. */
const PART_WRAPS = 96;
/** Relays often lack a few entries. */
const NEARLY_ALL = 0.9;
/** How long folding them and drawing the first screen usually takes. */
const DRAWING_MS = 500;

/** Notifies with all entries, by the name of the read that has completed them. */
export const controlArrivals = new ListenersByKey<string, [rumors: readonly PlainRumor[]]>();

interface Held {
  readonly rows: OpenedRumorRow[];
  readonly end: AbortController;
  /** Whether everything was stored. */
  readonly stored: Promise<boolean>;
}

/** The place of a wrap among those that are opened together. */
interface Opening {
  readonly at: number;
  readonly verdicts: Promise<readonly (Verdict | undefined)[]>;
}

/** By address. Several relays send the same entries, and each is opened only once. */
const arriving = new Map<string, ArrivingControl>();

export function arrivingControl(scope: PlaneScope): ArrivingControl {
  registerExitReset('arriving control entries', () => {
    for (const each of arriving.values()) each.drop();
    arriving.clear();
  });
  const address = scope.groups.map(({ pk }) => pk).join();
  let known = arriving.get(address);
  if (!known) arriving.set(address, (known = new ArrivingControl(scope)));
  return known;
}

export class ArrivingControl {
  readonly #scope: PlaneScope;
  #rumors: PlainRumor[] = [];
  #held: Held | undefined;
  /** Resolves when the last entries have been stored. */
  #stored = Promise.resolve(true);
  #isDropped = false;
  /** Both by the wrap's id. */
  readonly #unopened = new Map<string, NostrEvent>();
  readonly #opening = new Map<string, Opening>();

  constructor(scope: PlaneScope) {
    this.#scope = scope;
  }

  /** Takes a wrap whose page is still arriving. */
  openEarly(wrap: NostrEvent): void {
    const { id, kind, pubkey } = wrap;
    if (kind !== STREAM_WRAP_KIND || this.#opening.has(id) || !this.#scope.groups.some(({ pk }) => pk === pubkey))
      return;
    this.#unopened.set(id, wrap);
    if (this.#unopened.size === PART_WRAPS) this.#openPart();
  }

  #openPart(): void {
    const wraps = [...this.#unopened.values()];
    this.#unopened.clear();
    const verdicts = openAll(wraps, this.#scope.groups);
    for (const [at, { id }] of wraps.entries()) this.#opening.set(id, { at, verdicts });
  }

  async open(wraps: readonly NostrEvent[]): Promise<OpenedWraps> {
    this.#openPart();
    const found = new Map<NostrEvent, Verdict | undefined>();
    for (const wrap of wraps) {
      const part = this.#opening.get(wrap.id);
      found.set(wrap, (await part?.verdicts)?.[part!.at]);
    }
    // Another relay may have sent an invalid copy first.
    const others = wraps.filter((wrap) => !found.get(wrap));
    for (const [at, verdict] of (await openAll(others, this.#scope.groups)).entries()) found.set(others[at]!, verdict);
    for (const { id } of wraps) this.#opening.delete(id);
    return sortVerdicts([...found.keys()], [...found.values()]);
  }

  /** Resolves to whether they were stored. */
  add(rows: readonly OpenedRumorRow[], store: (rows: readonly OpenedRumorRow[]) => Promise<boolean>): Promise<boolean> {
    const rumors = rows.map(asStoredRumor);
    this.#rumors = [...this.#rumors, ...rumors];
    const { communityIdHex, owner, refounded } = this.#scope;
    if (refounded) expectControlSnapshot(communityIdHex, rows);
    collectForFold(communityIdHex, owner, rumors);
    this.#held ??= this.#hold(store);
    this.#held.rows.push(...rows);
    this.#stored = this.#held.stored;
    return this.#stored;
  }

  #hold(store: (rows: readonly OpenedRumorRow[]) => Promise<boolean>): Held {
    const [rows, end]: [OpenedRumorRow[], AbortController] = [[], new AbortController()];
    const stored = sleep(HOLD_MS, end.signal).then(() => {
      this.#held = undefined;
      return !this.#isDropped && store(rows);
    });
    return { rows, end, stored };
  }

  storeNow(): void {
    this.#held?.end.abort();
  }

  /** `total`: how many the relay has sent. With fewer than are known, another one is still sending the rest. */
  passOn(read: string, total: number): void {
    const rumors = this.#rumors;
    if (rumors.length === 0 || total < rumors.length * NEARLY_ALL) return;
    this.#rumors = [];
    const { communityIdHex } = this.#scope;
    expectedControl.set(communityIdHex, rumors);
    void this.#stored.then(() => {
      if (expectedControl.get(communityIdHex) === rumors) expectedControl.delete(communityIdHex);
    });
    controlArrivals.notify(read, rumors);
    void sleep(DRAWING_MS).then(() => this.storeNow());
  }

  /** The user has logged out, so nothing may be stored anymore. */
  drop(): void {
    this.#isDropped = true;
    this.storeNow();
  }
}
