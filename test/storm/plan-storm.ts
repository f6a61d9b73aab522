// Plans what happens in a storm. It depends only on the seed, so every run can be repeated.
import type { RelayFault } from './relay-faults.ts';
import { RELAY_FAULTS } from './relay-faults.ts';
import { seededRandom } from './seeded-random.ts';

export interface Writing {
  /** Unique within a storm. */
  readonly text: string;
  /** The page crashes this many milliseconds after Enter. */
  readonly crashAfterMs?: number;
}

export interface DeviceTurn {
  /** From now on, the device's clock is ahead by this much. */
  readonly clockAheadMs?: number;
  /** The device's storage is full until the end of the turn. */
  readonly isFull: boolean;
  readonly writings: readonly Writing[];
}

/** The faults that occur at the same time. */
export interface StormTurn {
  readonly relays: readonly RelayFault[];
  readonly devices: readonly DeviceTurn[];
}

/** One message, written in one of a device's tabs. */
export interface TabRound {
  readonly relays: readonly RelayFault[];
  readonly writer: number;
  readonly text: string;
  /** In half of the rounds, this tab is closed `afterMs` milliseconds after Enter. */
  readonly closing?: { readonly tab: number; readonly afterMs: number };
}

const HOUR_MS = 3_600_000;
const WORDS = 'rain gust cable mast roof bolt rope valve lamp gull ladder fuse tar rust sail copper'.split(' ');
/** As many as the app's send limit allows in one turn. */
const MAX_WRITINGS = 2;
/** How long after Enter a page crashes or is closed. */
const ENDS_AFTER_MS = [0, 20, 100, 300, 1_500];

export function planStorm(seed: number, turnCount: number, deviceCount: number, relayCount: number): StormTurn[] {
  const random = seededRandom(seed);
  const below = (limit: number) => Math.floor(random() * limit);
  const pick = <Item>(items: readonly Item[]) => items[below(items.length)]!;
  let written = 0;

  const planWriting = (): Writing => ({
    text: `Storm ${String(++written).padStart(3, '0')} ${pick(WORDS)} ${pick(WORDS)}`,
  });
  /**
   * After a turn with a full disk, the page doesn't crash: a message that neither the disk nor a relay could store
   * would be lost.
   */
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
