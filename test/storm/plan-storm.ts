// What happens in a storm, decided by its seed alone, so that every run can be repeated.
import type { RelayFault } from './relay-faults.ts';
import { RELAY_FAULTS } from './relay-faults.ts';
import { seededRandom } from './seeded-random.ts';

export interface Writing {
  /** No two of a storm are alike. */
  readonly text: string;
  /** The page dies so many milliseconds after Enter. */
  readonly crashAfterMs?: number;
}

export interface DeviceTurn {
  /** How far the device's clock is ahead from now on. */
  readonly clockAheadMs?: number;
  /** It has no room until the turn is over. */
  readonly isFull: boolean;
  readonly writings: readonly Writing[];
}

/** Everything that is wrong at the same time. */
export interface StormTurn {
  readonly relays: readonly RelayFault[];
  readonly devices: readonly DeviceTurn[];
}

/** One message, written in one of a device's tabs. */
export interface TabRound {
  readonly relays: readonly RelayFault[];
  readonly writer: number;
  readonly text: string;
  /** In half of the rounds: the tab that is closed so many milliseconds after Enter. */
  readonly closing?: { readonly tab: number; readonly afterMs: number };
}

const HOUR_MS = 3_600_000;
const WORDS = 'rain gust cable mast roof bolt rope valve lamp gull ladder fuse tar rust sail copper'.split(' ');
/** One message in the time in which the program lets one more out. */
const MAX_WRITINGS = 2;
/** How long a page is there after Enter. */
const ENDS_AFTER_MS = [0, 20, 100, 300, 1_500];

export function planStorm(seed: number, turnCount: number, deviceCount: number, relayCount: number): StormTurn[] {
  const random = seededRandom(seed);
  const below = (limit: number) => Math.floor(random() * limit);
  const pick = <Item>(items: readonly Item[]) => items[below(items.length)]!;
  let written = 0;

  const planWriting = (): Writing => ({
    text: `Storm ${String(++written).padStart(3, '0')} ${pick(WORDS)} ${pick(WORDS)}`,
  });
  /** Pages don't die right after the disk was full: what neither a disk nor a relay could take is gone. */
  const planDevice = (before: DeviceTurn | undefined): DeviceTurn => {
    const writings = Array.from({ length: 1 + below(MAX_WRITINGS) }, planWriting);
    const fault = below(5);
    if (fault === 0) return { isFull: true, writings };
    if (fault === 1) return { isFull: false, writings, clockAheadMs: pick([-HOUR_MS, 0, HOUR_MS]) };
    if (fault === 2 || before?.isFull) return { isFull: false, writings };
    const last = writings.pop()!;
    return { isFull: false, writings: [...writings, { ...last, crashAfterMs: pick(ENDS_AFTER_MS) }] };
  };
  const turns: StormTurn[] = [];
  for (let at = 0; at < turnCount; at++) {
    turns.push({
      relays: Array.from({ length: relayCount }, () => pick(RELAY_FAULTS)),
      devices: Array.from({ length: deviceCount }, (_, index) => planDevice(turns[at - 1]?.devices[index])),
    });
  }
  return turns;
}

export function planTabRounds(seed: number, count: number, tabCount: number, relayCount: number): TabRound[] {
  const random = seededRandom(seed);
  const below = (limit: number) => Math.floor(random() * limit);
  const pick = <Item>(items: readonly Item[]) => items[below(items.length)]!;
  return Array.from({ length: count }, (_, at) => ({
    relays: Array.from({ length: relayCount }, () => pick(RELAY_FAULTS)),
    writer: below(tabCount),
    text: `Storm ${String(at + 1).padStart(3, '0')} ${pick(WORDS)} ${pick(WORDS)}`,
    ...(below(2) === 0 && { closing: { tab: below(tabCount), afterMs: pick(ENDS_AFTER_MS) } }),
  }));
}
