// Remembers how far relays have been read, so that the next read only asks for the rest. An answer can turn out to be
// incomplete after it was used, storing it can fail, and the clock can have been ahead. All readers need the same care
// then, so only this file stores their positions.
import { isClockMeasured, nowSeconds, onClockCorrected } from '../clock.ts';
import { registerExitReset } from '../exit-resets.ts';
import { SerialTasks } from '../run-serial-by-key.ts';
import { deleteFolded, readFolded, writeFolded } from '../store/fold-cache.ts';
import { isDatabaseLost } from '../store/new-database.ts';
import { relayTimeSettled } from './relay-clock.ts';
import { areAnswersRefuted, onAnswersRefuted } from './relay-logins.ts';

/** What a relay, or several together, have answered. */
export interface ReadAnswer {
  readonly relays: readonly string[];
  /** When the first request was sent, in steady time. */
  readonly askedMs: number;
  /** Whether the device has stored everything that it has to keep of the answer. */
  readonly isStored: boolean;
}

interface PositionSetup<Position> {
  /** The name under which a scope's position is stored. */
  readonly nameOf: (scope: string) => string;
  /** The latest time that counts as read, in unix seconds. Omitted if `parse` checks it. */
  readonly newestOf?: (position: Position) => number;
  /** Returns `undefined` for values that are damaged or from an earlier version. By default, all are valid. */
  readonly parse?: (stored: unknown) => Position | undefined;
  /** For positions of several relays: takes back what is known of one. By default, `before` replaces the position. */
  readonly restore?: (now: Position | undefined, before: Position | undefined, relay: string) => Position | undefined;
}

/** More than the clocks of devices and relays usually differ. */
const AHEAD_SECS = 600;

export class ReadPositions<Position> {
  readonly #setup: PositionSetup<Position>;
  readonly #turns = new SerialTasks();
  /** By relay and scope, the position before this page read the relay. */
  readonly #before = new Map<string, Map<string, Position | undefined>>();
  /** By scope, the positions that aren't stored because the database was lost. */
  readonly #unstored = new Map<string, Position | undefined>();

  constructor(setup: PositionSetup<Position>) {
    this.#setup = setup;
  }

  /** `undefined` if the scope has to be read from the beginning. */
  load(scope: string): Promise<Position | undefined> {
    return this.change(scope, (stored) => stored);
  }

  /**
   * Resolves to the new position, or `undefined` if the answer doesn't count. It doesn't if a relay turns out to have
   * hidden events; later, the scope is then read again from where this page began.
   */
  async advance(
    scope: string,
    { askedMs, isStored, relays }: ReadAnswer,
    move: (stored: Position | undefined) => Position | undefined,
  ): Promise<Position | undefined> {
    let moved: Position | undefined;
    await this.change(scope, (stored) => {
      if (!isStored || relays.some((relay) => areAnswersRefuted(relay, askedMs))) return stored;
      for (const relay of relays) this.#note(relay, scope, stored);
      return (moved = move(stored));
    });
    return moved;
  }

  /** For changes that no answer has caused. */
  change<Result extends Position | undefined>(
    scope: string,
    move: (stored: Position | undefined) => Result,
  ): Promise<Result> {
    const { nameOf, newestOf = () => 0, parse = (value) => value as Position | undefined } = this.#setup;
    return this.#turns.run(scope, async () => {
      const name = nameOf(scope);
      const stored = parse(await readFolded(name));
      const found = isDatabaseLost() && this.#unstored.has(scope) ? this.#unstored.get(scope) : stored;
      const isAhead = () => found !== undefined && newestOf(found) > nowSeconds() + AHEAD_SECS;
      // Until relay time is known, the present clock may be the one that is wrong.
      if (isAhead()) await relayTimeSettled();
      // Offline, it stays unknown. But then nothing is read either, so the position can stay.
      const isUnclear = !isClockMeasured() && globalThis.navigator?.onLine === false;
      // Positions from a clock that was ahead are removed, because they would count again once their time has come.
      const position = move(isAhead() && !isUnclear ? undefined : found);
      if (position === found) return position;
      if (isDatabaseLost()) this.#unstored.set(scope, position);
      else await (position === undefined ? deleteFolded(name) : writeFolded(name, position));
      return position;
    });
  }

  /** Only the first position counts. */
  #note(relay: string, scope: string, position: Position | undefined): void {
    if (this.#before.size === 0) this.#watch();
    const known = this.#before.get(relay) ?? new Map<string, Position | undefined>();
    this.#before.set(relay, known);
    if (!known.has(scope)) known.set(scope, position);
  }

  #watch(): void {
    const { nameOf, restore = (_, before) => before } = this.#setup;
    const releases = [
      onAnswersRefuted((relay) => {
        for (const [scope, before] of this.#before.get(relay) ?? []) {
          void this.change(scope, (now) => restore(now, before, relay));
        }
      }),
      // Removes positions that turn out to be ahead, because the page may be closed before the next read.
      onClockCorrected(() => {
        for (const scopes of this.#before.values()) for (const scope of scopes.keys()) void this.load(scope);
      }),
    ];
    registerExitReset(`read positions ${nameOf('')}`, () => {
      for (const release of releases) release();
      this.#before.clear();
      this.#unstored.clear();
    });
  }
}
