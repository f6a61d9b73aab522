import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { PresenceMessage, PresenceState } from './presence-message.ts';

export type PresenceStates = ReadonlyMap<Pubkey, 'online' | 'away'>;

interface Session {
  readonly state: PresenceState;
  /** When the last message was sent, according to its sender. */
  readonly sentMs: number;
  readonly heardMs: number;
}

const MAX_SESSIONS = 8;
/** Members not heard for this long count as gone. */
export const PRESENCE_LIFETIME_MS = 90_000;
/** How long sessions are remembered, so that old messages received again are ignored. */
const MEMORY_MS = 300_000;

/** The open pages of all members, with their last known state. */
export class PresenceSessions {
  readonly #members = new Map<Pubkey, Map<string, Session>>();

  /** Returns `false` if the message changes nothing. */
  note(member: Pubkey, { session, state }: PresenceMessage, sentMs: number, heardMs: number): boolean {
    const sessions = this.#members.get(member) ?? new Map<string, Session>();
    this.#members.set(member, sessions);
    const known = sessions.get(session);
    if (known && known.sentMs >= sentMs) return false;
    if (!known && sessions.size >= MAX_SESSIONS) {
      const [oldest] = [...sessions].toSorted(([, a], [, b]) => a.heardMs - b.heardMs);
      sessions.delete(oldest![0]);
    }
    sessions.set(session, { state, sentMs, heardMs });
    return true;
  }

  /** Members who are present on any device. Removes people who are no longer members. */
  snapshot(nowMs: number, isMember: (pubkey: Pubkey) => boolean): PresenceStates {
    const present = new Map<Pubkey, 'online' | 'away'>();
    for (const [member, sessions] of this.#members) {
      for (const [id, { heardMs }] of sessions) if (nowMs - heardMs > MEMORY_MS) sessions.delete(id);
      if (sessions.size === 0 || !isMember(member)) {
        this.#members.delete(member);
        continue;
      }
      const states = [...sessions.values()]
        .filter(({ heardMs }) => nowMs - heardMs <= PRESENCE_LIFETIME_MS)
        .map(({ state }) => state);
      if (states.includes('online')) present.set(member, 'online');
      else if (states.includes('away')) present.set(member, 'away');
    }
    return present;
  }
}
