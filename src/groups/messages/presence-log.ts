import type { Release } from '#src/core/contracts/release.ts';
import { every, steadyMs } from '#src/core/clock.ts';

export type VelkPresence = 'online' | 'away';
/** By public key. Users who are offline are missing. */
export type VelkPresences = Readonly<Record<string, VelkPresence>>;

/** How long users count as online after their last signal. */
const EXPIRY_MS = 90_000;
const SWEEP_MS = EXPIRY_MS / 3;
/** Opening a server brings the signals of all online users, which are reported together. */
const GATHER_MS = 100;

/** Tracks who is online, and reports changes. */
export class PresenceLog {
  readonly #heard = new Map<string, { readonly state: VelkPresence; readonly heardMs: number }>();
  readonly #onChange: (presences: VelkPresences) => void;
  readonly #stop: Release;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(onChange: (presences: VelkPresences) => void) {
    this.#onChange = onChange;
    this.#stop = every(SWEEP_MS, () => this.#sweep());
  }

  add(pubkey: string, content: string): void {
    const said = content.trim().toLowerCase();
    const before = this.#heard.get(pubkey)?.state;
    const state = said === 'offline' ? undefined : said === 'away' ? 'away' : 'online';
    if (state) this.#heard.set(pubkey, { state, heardMs: steadyMs() });
    else this.#heard.delete(pubkey);
    if (state !== before) this.#reportSoon();
  }

  close(): void {
    this.#stop();
    clearTimeout(this.#timer);
  }

  #sweep(): void {
    const nowMs = steadyMs();
    const gone = [...this.#heard].filter(([, { heardMs }]) => nowMs - heardMs > EXPIRY_MS);
    for (const [pubkey] of gone) this.#heard.delete(pubkey);
    if (gone.length > 0) this.#reportSoon();
  }

  #reportSoon(): void {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      this.#onChange(Object.fromEntries([...this.#heard].map(([pubkey, { state }]) => [pubkey, state])));
    }, GATHER_MS);
  }
}
