import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { MediaIdentity } from '../types.ts';
import type { Claims, VoicePresence } from './presence.ts';

/** In this time, everybody in the call announces themselves. */
const ROUND_MS = 35_000;

/**
 * Remembers in which order members have claimed connections. Anybody with the channel's key can claim the connection of
 * another member, so only the earliest claim counts.
 */
export class ClaimOrder {
  /** When this device received each claim that is still being made. */
  readonly #times = new Map<MediaIdentity, Map<Pubkey, number>>();
  #lastMs = 0;
  /** Claims received until `#knownFromMs` all get this time, because it can't be known which came first. */
  #unknownMs = 0;
  #knownFromMs = 0;

  /** Call this when the device begins to listen, also after a long time without relays. */
  begin(): void {
    if (this.#times.size === 0) this.loseOrder();
  }

  /** Call this when signals may have been missed. Claims received before stay the first ones. */
  loseOrder(): void {
    if (nowMs() >= this.#knownFromMs) this.#unknownMs = this.#nextMs();
    this.#knownFromMs = nowMs() + ROUND_MS;
  }

  /** Call this for each signal as it arrives. */
  note({ author, identities }: Pick<VoicePresence, 'author' | 'identities'>): void {
    for (const identity of identities) {
      const claimants = this.#times.get(identity) ?? new Map<Pubkey, number>();
      this.#times.set(identity, claimants);
      if (!claimants.has(author)) claimants.set(author, this.#nextMs());
    }
  }

  /** Returns only the earliest claims of those that are being made, and forgets all others. */
  firstOf(claims: Claims): Claims {
    for (const identity of this.#times.keys()) if (!claims.has(identity)) this.#times.delete(identity);
    const first = new Map(claims);
    for (const [identity, authors] of claims) {
      const known = this.#times.get(identity);
      if (known?.size === 1 && authors.length === 1 && known.has(authors[0]!)) continue;
      for (const author of authors) this.note({ author, identities: [identity] });
      const claimants = this.#times.get(identity)!;
      const present = new Set(authors);
      for (const author of claimants.keys()) if (!present.has(author)) claimants.delete(author);
      const firstMs = Math.min(...claimants.values());
      first.set(
        identity,
        authors.filter((author) => claimants.get(author) === firstMs),
      );
    }
    return first;
  }

  /** Unique, because two claims can arrive in the same millisecond. */
  #nextMs(): number {
    if (nowMs() < this.#knownFromMs) return this.#unknownMs;
    this.#lastMs = Math.max(nowMs(), this.#lastMs + 1);
    return this.#lastMs;
  }
}
