// A new community's control entries. Nothing can be rendered until they are folded, and storing thousands of them takes
// a while, so they are passed on first.
import { sleep } from '#src/core/clock.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { ListenersByKey } from '#src/core/listeners.ts';
import type { OpenedRumorRow, PlainRumor } from '#src/community/protocol/types.ts';
import { asStoredRumor } from '../../store/community-store.ts';
import { expectControlSnapshot } from '../../store/control-snapshot-marks.ts';
import { collectForFold } from '../folding/control-folder.ts';
import type { PlaneScope } from './plane-scope.ts';

/** How long entries may wait, because the next page can take long. */
const HOLD_MS = 1_000;
/** Relays often lack a few entries. */
const NEARLY_ALL = 0.9;
/** How long folding them and drawing the first screen usually takes. */
const DRAWING_MS = 300;

/** Notifies with all entries, by the name of the read that has completed them. */
export const controlArrivals = new ListenersByKey<string, [rumors: readonly PlainRumor[]]>();

interface Held {
  readonly rows: OpenedRumorRow[];
  readonly end: AbortController;
  /** Whether everything was stored. */
  readonly stored: Promise<boolean>;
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
  #isDropped = false;

  constructor(scope: PlaneScope) {
    this.#scope = scope;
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
    return this.#held.stored;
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
    if (rumors.length > 0 && total >= rumors.length * NEARLY_ALL) {
      this.#rumors = [];
      controlArrivals.notify(read, rumors);
    }
    void sleep(DRAWING_MS).then(() => this.storeNow());
  }

  /** The user has logged out, so nothing may be stored anymore. */
  drop(): void {
    this.#isDropped = true;
    this.storeNow();
  }
}
