import { steadyMs } from '../clock.ts';
import { registerExitReset } from '../exit-resets.ts';
import { readLocal, writeLocal } from '../local-storage.ts';
import { SILENT_RELAYS_KEY } from '../names/storage-keys.ts';

const SILENCE_MS = 2_500;
/** Timers can fire early. */
const SPARE_MS = 20;

/** Remembered, so that the next visit needn't find it out again. */
const MAX_REMEMBERED = 20;

const silentRelays = (): string[] => readLocal(SILENT_RELAYS_KEY)?.split(' ') ?? [];

function rememberSilence(relay: string, isSilent: boolean): void {
  const others = silentRelays().filter((url) => url !== relay);
  const relays = isSilent ? [relay, ...others].slice(0, MAX_REMEMBERED) : others;
  writeLocal(SILENT_RELAYS_KEY, relays.join(' ') || null);
}

/**
 * The logins that a relay hasn't answered yet. Some relays accept logins without answering: a login counts as accepted
 * when the relay has answered something that was sent later, and some time has passed. From then on, logins to that
 * relay aren't waited for.
 */
export class UnansweredLogins {
  readonly #relay: string;
  /** When each login was sent. */
  readonly #leftMs = new Map<string, number>();
  /** Logins that count as accepted without an answer. */
  readonly #passed = new Set<string>();
  /** Relays read a socket's messages in order, so everything sent before this time has been read. */
  #readMs = -Infinity;
  /** Whether the relay accepts logins without answering; unknown until it has accepted one. */
  #isSilent: boolean | undefined;

  constructor(relay: string) {
    this.#relay = relay;
    this.#isSilent = silentRelays().includes(relay) || undefined;
    registerExitReset('silent relays', () => void writeLocal(SILENT_RELAYS_KEY, null));
  }

  get size(): number {
    return this.#leftMs.size;
  }

  /** How long after a login its missing answer can count as acceptance. */
  get patienceMs(): number {
    return this.#isSilent ? 0 : SILENCE_MS + SPARE_MS;
  }

  /** What is known about the relay stays. */
  forgetSocket(): void {
    this.#leftMs.clear();
    this.#passed.clear();
    this.#readMs = -Infinity;
  }

  add(eventId: string): void {
    this.#leftMs.set(eventId, steadyMs());
  }

  /** Returns whether this login was still unanswered. */
  noteAnswer(eventId: string, accepted: boolean): boolean {
    const isAwaited = this.#leftMs.delete(eventId);
    const wasOnlySlow = this.#passed.delete(eventId);
    if (accepted && (isAwaited || wasOnlySlow)) this.#judge(false);
    return isAwaited;
  }

  /** Call it when the relay has answered something that was sent at this time. */
  noteRead(sentMs: number): void {
    this.#readMs = Math.max(this.#readMs, sentMs);
  }

  /** Returns the logins that count as accepted from now on. */
  takeSilent(): string[] {
    const nowMs = steadyMs();
    const isExpired = (leftMs: number) => leftMs < this.#readMs && nowMs - leftMs >= SILENCE_MS;
    if (this.#isSilent === undefined && [...this.#leftMs.values()].some(isExpired)) this.#judge(true);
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
