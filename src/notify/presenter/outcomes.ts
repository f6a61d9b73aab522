// What the page has decided about each message, so that the page and the service worker never both notify, or neither.
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';

const MAX_IDS = 512;
/** Used when the worker has claimed an event for all rooms. */
export const ANY_ROOM = '*';

export type Outcome = 'presenting' | 'presented' | 'suppressed';

export interface NotificationOutcome {
  readonly roomKey: string;
  readonly outcome: Outcome;
}

/** The worker knows a message by its wrap's id, the page by the id inside. */
type Ids = Pick<NotifyCandidate, 'eventId' | 'wrapId'>;
const idsOf = ({ eventId, wrapId }: Ids): string[] => [eventId, wrapId ?? ''].filter(Boolean);

export class NotificationOutcomes {
  readonly #outcomes = new BoundedMap<string, NotificationOutcome>(MAX_IDS);
  readonly #claims = new BoundedMap<string, string>(MAX_IDS);

  /** "presented" is final. */
  record(ids: Ids, roomKey: string, outcome: Outcome): void {
    if (!roomKey) return;
    for (const id of idsOf(ids)) {
      const isShown = this.find(id, roomKey)?.outcome === 'presented';
      if (!isShown || outcome === 'presented') this.#outcomes.renew(id, { roomKey, outcome });
    }
  }

  /** Call it when the notification couldn't be shown after all, so that another notifier may. */
  giveUp(ids: Ids, roomKey: string): void {
    for (const id of idsOf(ids)) {
      if (this.find(id, roomKey)?.outcome === 'presenting') this.#outcomes.delete(id);
    }
  }

  /** In any room, unless one is given. */
  find(id: string, roomKey = ''): NotificationOutcome | undefined {
    const found = this.#outcomes.get(id);
    return !roomKey || found?.roomKey === roomKey ? found : undefined;
  }

  /** Lets the worker show this event instead of the page. */
  claim(id: string, roomKey: string): void {
    this.#claims.renew(id, roomKey || ANY_ROOM);
  }

  isClaimed(ids: Ids, roomKey: string): boolean {
    return idsOf(ids).some((id) => this.#claims.has(id) && [roomKey, ANY_ROOM].includes(this.#claims.get(id)!));
  }
}
