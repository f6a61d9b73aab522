// What relays have done before. A new socket needs this before the relay has sent anything on it, so it is kept across
// visits.
import { deviceMs } from '../clock.ts';
import { registerExitReset } from '../exit-resets.ts';
import { readLocalObject, writeLocal } from '../local-storage.ts';
import { RELAY_HABITS_KEY } from '../names/storage-keys.ts';
import { isRecord } from '../shapes.ts';

/**
 * `asks`: for logins, soon after a socket has opened. `answers`: them. `silent`: accepts them without answering. `shows
 * 1059`: sends events of this kind to everybody, although it asks for logins.
 */
export type RelayHabit = 'asks' | 'answers' | 'silent' | `shows ${number}`;

/** By habit, when it was last observed, on the device clock. */
type Habits = Readonly<Record<string, number>>;

const MAX_RELAYS = 50;
/** Relays change, for example when they get other software. */
const KEPT_MS = 30 * 86_400_000;
const RENEWED_MS = 86_400_000;

let known: Map<string, Habits> | undefined;

export function hasRelayHabit(relay: string, habit: RelayHabit): boolean {
  const seenMs = load().get(relay)?.[habit];
  return seenMs !== undefined && Math.abs(deviceMs() - seenMs) < KEPT_MS;
}

export function noteRelayHabit(relay: string, habit: RelayHabit, hasHabit = true): void {
  const { [habit]: seenMs, ...others } = load().get(relay) ?? {};
  const isNoted = hasHabit ? Math.abs(deviceMs() - (seenMs ?? Infinity)) < RENEWED_MS : seenMs === undefined;
  if (isNoted) return;
  const habits = hasHabit ? { ...others, [habit]: deviceMs() } : others;
  load().set(relay, habits);
  // Other tabs may have stored other relays.
  const { [relay]: _, ...stored } = readLocalObject(RELAY_HABITS_KEY) ?? {};
  const latest = [...Object.entries(stored), [relay, habits]].slice(-MAX_RELAYS);
  writeLocal(RELAY_HABITS_KEY, JSON.stringify(Object.fromEntries(latest)));
}

function load(): Map<string, Habits> {
  if (known) return known;
  registerExitReset('relay habits', forgetStored);
  known = new Map();
  for (const [relay, habits] of Object.entries(readLocalObject(RELAY_HABITS_KEY) ?? {})) {
    if (isRecord(habits) && Object.values(habits).every(Number.isFinite)) known.set(relay, habits as Habits);
  }
  return known;
}

/** A logout leaves no list of relays on the device. The page still knows them, in case another account signs in. */
function forgetStored(): void {
  writeLocal(RELAY_HABITS_KEY, null);
  for (const [relay, habits] of load()) {
    // Old enough to be stored again as soon as the relay shows the habit again.
    const aged = Object.entries(habits).map(([habit, seenMs]) => [habit, seenMs - RENEWED_MS]);
    load().set(relay, Object.fromEntries(aged));
  }
}
