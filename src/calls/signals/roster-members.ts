import type { Pubkey } from '#src/core/contracts/ids.ts';
import { PRESENCE_LIFETIME_MS, readRosterMember, type RosterMember, type VoiceRosterEntry } from './presence.ts';

interface Known {
  readonly entry: VoiceRosterEntry;
  readonly member: RosterMember | undefined;
  /** Everything except times, to compare it. */
  readonly text: string;
  /** When a part of the entry expires. */
  readonly untilMs: number;
}

/**
 * Reads members like `readRosterMember`, but returns the same object until something other than its times has changed.
 * Members repeat their presence all the time, and a call can have thousands of invented ones.
 */
export class RosterMembers {
  readonly #known = new Map<Pubkey, Known>();

  readonly read = (entry: VoiceRosterEntry, nowMs: number): RosterMember | undefined => {
    const before = this.#known.get(entry.author);
    if (before?.entry === entry && nowMs < before.untilMs) return before.member;
    const member = readRosterMember(entry, nowMs);
    const text = JSON.stringify(member, (key, value: unknown) => (key === 'ms' ? undefined : value)) ?? '';
    const known = {
      entry,
      text,
      untilMs: nextExpiry(entry, nowMs),
      member: before?.text === text ? before.member : member,
    };
    this.#known.set(entry.author, known);
    return known.member;
  };

  /** Forgets everybody else. */
  keep(authors: Pick<ReadonlySet<Pubkey>, 'has' | 'size'>): void {
    if (this.#known.size <= authors.size) return;
    for (const author of this.#known.keys()) if (!authors.has(author)) this.#known.delete(author);
  }
}

function nextExpiry({ brokered, heardAt, other }: VoiceRosterEntry, nowMs: number): number {
  const expiries = [heardAt, brokered?.heardAt ?? 0, other?.heardAt ?? 0].map((ms) => ms + PRESENCE_LIFETIME_MS);
  return Math.min(...expiries.map((ms) => (ms > nowMs ? ms : Infinity)));
}
