import { steadyMs } from '../clock.ts';
import { hasRelayHabit, noteRelayHabit } from './relay-habits.ts';

const SILENCE_MS = 2_500;
/** Timers can fire early. */
const SPARE_MS = 20;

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
    this.#isSilent = hasRelayHabit(relay, 'silent') || undefined;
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

  /** Returns whether this was a login, even if it has counted as accepted since. */
  noteAnswer(eventId: string, accepted: boolean): boolean {
    const isLogin = this.#leftMs.delete(eventId) || this.#passed.delete(eventId);
    if (accepted && isLogin) this.#judge(false);
    return isLogin;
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
    if (isSilent !== this.#isSilent) noteRelayHabit(this.#relay, 'silent', isSilent);
    this.#isSilent = isSilent;
  }
}
