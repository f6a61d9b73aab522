// An account's lists and settings are only written to relays that have sent their previous edition. This remembers the
// others, so that they get the current editions when they answer again.
import { deviceMs } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { MISSED_RELAYS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';

/** All times are in milliseconds of the device clock. */
interface MissedRelay {
  readonly sinceMs: number;
  /** When it was last asked for what it lacks, and how long to wait after that. */
  readonly askedMs: number;
  readonly pauseMs: number;
}

const FIRST_PAUSE_MS = 240_000;
/** Four hours. Each attempt reads everything from all relays. */
const LONGEST_PAUSE_MS = 14_400_000;
/** 30 days. After that, only the next change adds the relay again. */
const GIVE_UP_MS = 2_592_000_000;

/** By account and relay. */
const missed = new KvPrefixMap<MissedRelay>({ prefix: MISSED_RELAYS_PREFIX });
const idOf = (pubkey: Pubkey, relay: string): string => `${pubkey} ${relay}`;

export function missedRelaysReady(): Promise<void> {
  registerExitReset('missed relays', () => missed.reset());
  return missed.ready();
}

export function noteMissedRelays(pubkey: Pubkey, relays: readonly string[], answered: readonly string[]): void {
  for (const url of normalizeRelayList(relays)) {
    if (answered.includes(url)) continue;
    void missed.update(idOf(pubkey, url), (known) => known ?? { sinceMs: deviceMs(), askedMs: 0, pauseMs: 0 });
  }
}

/** Those of the given relays that lack something and may be asked again. */
export const dueMissedRelays = (pubkey: Pubkey, relays: readonly RelayUrl[]): readonly RelayUrl[] =>
  relays.filter((url) => {
    const relay = missed.get(idOf(pubkey, url));
    // The clock may have been set back since.
    return relay && Math.abs(deviceMs() - relay.askedMs) >= relay.pauseMs;
  });

export function noteAskedMissedRelay(pubkey: Pubkey, url: RelayUrl, hasAnswered: boolean): void {
  void missed.update(idOf(pubkey, url), (relay) => {
    const nowMs = deviceMs();
    if (!relay || hasAnswered || nowMs - relay.sinceMs > GIVE_UP_MS) return undefined;
    const pauseMs = Math.min(LONGEST_PAUSE_MS, 2 * relay.pauseMs || FIRST_PAUSE_MS);
    return { ...relay, askedMs: nowMs, pauseMs };
  });
}
