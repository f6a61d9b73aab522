import { steadyMs } from '../clock.ts';
import { registerExitReset } from '../exit-resets.ts';
import { readLocal, writeLocal } from '../local-storage.ts';
import { SILENT_RELAYS_KEY } from '../names/storage-keys.ts';

const SILENCE_MS = 2_500;
/** Timers can be early. */
const SPARE_MS = 20;

/** Whoever comes back need not find it out again. */
const MAX_REMEMBERED = 20;

const silentRelays = (): string[] => readLocal(SILENT_RELAYS_KEY)?.split(' ') ?? [];

function rememberSilence(relay: string, isSilent: boolean): void {
  const others = silentRelays().filter((url) => url !== relay);
  const relays = isSilent ? [relay, ...others].slice(0, MAX_REMEMBERED) : others;
  writeLocal(SILENT_RELAYS_KEY, relays.join(' ') || null);
}

/**
 * The logins that a relay has yet to answer. Some take them without a word: a login counts as taken when the relay has
 * answered something that left later, and some time has passed. From then on that relay is not waited for.
 */
export class UnansweredLogins {
  readonly #relay: string;
  /** When each login left. */
  readonly #leftMs = new Map<string, number>();
  /** Those that count as taken. */
  readonly #passed = new Set<string>();
  /** Relays read in order what a socket brings, so all that left before this has been read. */
  #readMs = -Infinity;
  /** Unknown until it has taken a login. */
  #isSilent: boolean | undefined;

  constructor(relay: string) {
    this.#relay = relay;
    this.#isSilent = silentRelays().includes(relay) || undefined;
    registerExitReset('silent relays', () => void writeLocal(SILENT_RELAYS_KEY, null));
  }

  get size(): number {
    return this.#leftMs.size;
  }

  /** How long after a login it can be told whether that counts as taken. */
  get patienceMs(): number {
    return this.#isSilent ? 0 : SILENCE_MS + SPARE_MS;
  }

  /** What is known of the relay stays. */
  forgetSocket(): void {
    this.#leftMs.clear();
    this.#passed.clear();
    this.#readMs = -Infinity;
  }

  add(eventId: string): void {
    this.#leftMs.set(eventId, steadyMs());
  }

  /** Whether this login was still waited for. */
  noteAnswer(eventId: string, accepted: boolean): boolean {
    const isAwaited = this.#leftMs.delete(eventId);
    const wasOnlySlow = this.#passed.delete(eventId);
    if (accepted && (isAwaited || wasOnlySlow)) this.#judge(false);
    return isAwaited;
  }

  /** The relay has answered what left then. */
  noteRead(sentMs: number): void {
    this.#readMs = Math.max(this.#readMs, sentMs);
  }

  /** Those that count as taken from now on. */
  takeSilent(): string[] {
    const nowMs = steadyMs();
    const isOver = (leftMs: number) => leftMs < this.#readMs && nowMs - leftMs >= SILENCE_MS;
    if (this.#isSilent === undefined && [...this.#leftMs.values()].some(isOver)) this.#judge(true);
    if (!this.#isSilent) return [];
    const taken = [...this.#leftMs.keys()];
    this.#leftMs.clear();
    for (const eventId of taken) this.#passed.add(eventId);
    return taken;
  }

  #judge(isSilent: boolean): void {
    if (isSilent !== (this.#isSilent ?? false)) rememberSilence(this.#relay, isSilent);
    this.#isSilent = isSilent;
  }
}
