// A relay can send so much that nobody asked for that the page stands still. Such relays are left alone for a while,
// like relays that can't be reached.
import { steadyMs } from '../clock.ts';
import { coolRelayDown } from './relay-cooldown.ts';

/** The member list of a large group is one event. */
const MAX_EVENT_CHARS = 8_000_000;
const MAX_OTHER_CHARS = 100_000;
const WINDOW_MS = 60_000;
/** Within one window. */
const MAX_IDLE_CHARS = 4_000_000;
const MAX_CHALLENGES = 20;
const FIRST_PAUSE_MS = 60_000;
const LONGEST_PAUSE_MS = 3_600_000;

interface Pause {
  readonly ms: number;
  readonly untilMs: number;
}

const pauses = new Map<string, Pause>();

/** For how long a relay, given by its address, is still left alone. */
export const floodPauseLeftMs = (url: string): number => Math.max(0, (pauses.get(url)?.untilMs ?? 0) - steadyMs());

/** Each pause is twice as long as the last one, until the relay has behaved for an hour. */
function startPause(url: string): void {
  const nowMs = steadyMs();
  const last = pauses.get(url);
  const isRepeated = last !== undefined && nowMs - last.untilMs < LONGEST_PAUSE_MS;
  const ms = isRepeated ? Math.min(last.ms * 2, LONGEST_PAUSE_MS) : FIRST_PAUSE_MS;
  pauses.set(url, { ms, untilMs: nowMs + ms });
  coolRelayDown(url, ms);
}

/**
 * Counts what one relay sends apart from the events that were requested. All methods return whether that has become too
 * much, and the relay is left alone from now on.
 */
export class FloodGauge {
  readonly #url: string;
  #beganMs = -Infinity;
  #idleChars = 0;
  #challenges = 0;
  #lastChallenge: string | undefined;

  constructor(url: string) {
    this.#url = url;
  }

  /** Relays only send text, so a single binary frame is too much. */
  weighFrame(data: unknown): boolean {
    if (typeof data !== 'string') return this.#judge(true);
    return subscriptionOf(data) === undefined && this.weighIdle(data.length);
  }

  weighIdle(chars: number): boolean {
    this.#renew();
    this.#idleChars += chars;
    return this.#judge(this.#idleChars > MAX_IDLE_CHARS);
  }

  /** Each socket has its own first challenge, which doesn't count: some relays cut sockets often. */
  startSocket(): void {
    this.#lastChallenge = undefined;
  }

  /** Some relays repeat their challenge with each request that they refuse. */
  weighChallenge(challenge: string): boolean {
    this.#renew();
    if (challenge !== (this.#lastChallenge ?? challenge)) this.#challenges++;
    this.#lastChallenge = challenge;
    return this.#judge(this.#challenges > MAX_CHALLENGES);
  }

  #renew(): void {
    const nowMs = steadyMs();
    if (nowMs - this.#beganMs < WINDOW_MS) return;
    this.#beganMs = nowMs;
    this.#idleChars = 0;
    this.#challenges = 0;
  }

  #judge(isTooMuch: boolean): boolean {
    if (!isTooMuch) return false;
    this.#beganMs = -Infinity;
    startPause(this.#url);
    return true;
  }
}

/** Longer frames would take too long to parse. */
export const isReadable = (chars: number, isEvent: boolean): boolean =>
  chars <= (isEvent ? MAX_EVENT_CHARS : MAX_OTHER_CHARS);

/** The subscription id of an event that hasn't been parsed; undefined for other frames. */
export const subscriptionOf = (data: string): string | undefined =>
  /^\s*\[\s*"EVENT"\s*,\s*"([^"]*)"/.exec(data.slice(0, 50))?.[1];
