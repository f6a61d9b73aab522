// What the page has decided about each message, so that it and the service worker never both notify, or neither.
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';

const MAX_IDS = 512;
/** The worker has claimed an event for every room. */
export const ANY_ROOM = '*';

export type Outcome = 'presenting' | 'presented' | 'suppressed';

export interface NotificationOutcome {
  readonly roomKey: string;
  readonly outcome: Outcome;
}

/** The worker knows a message by its wrap, the page by what was in it. */
type Ids = Pick<NotifyCandidate, 'eventId' | 'wrapId'>;
const idsOf = ({ eventId, wrapId }: Ids): string[] => [eventId, wrapId ?? ''].filter(Boolean);

export class NotificationOutcomes {
  readonly #outcomes = new BoundedMap<string, NotificationOutcome>(MAX_IDS);
  readonly #claims = new BoundedMap<string, string>(MAX_IDS);

  /** What has been shown stays so. */
  record(ids: Ids, roomKey: string, outcome: Outcome): void {
    if (!roomKey) return;
    for (const id of idsOf(ids)) {
      const isShown = this.find(id, roomKey)?.outcome === 'presented';
      if (!isShown || outcome === 'presented') this.#outcomes.renew(id, { roomKey, outcome });
    }
  }

  /** It could not be shown after all, so somebody else may. */
  giveUp(ids: Ids, roomKey: string): void {
    for (const id of idsOf(ids)) {
      if (this.find(id, roomKey)?.outcome === 'presenting') this.#outcomes.delete(id);
    }
  }

  /** In any room, unless one is named. */
  find(id: string, roomKey = ''): NotificationOutcome | undefined {
    const found = this.#outcomes.get(id);
    return !roomKey || found?.roomKey === roomKey ? found : undefined;
  }

  /** From now on the worker shows this event, and the page does not. */
  claim(id: string, roomKey: string): void {
    this.#claims.renew(id, roomKey || ANY_ROOM);
  }

  isClaimed(ids: Ids, roomKey: string): boolean {
    return idsOf(ids).some((id) => this.#claims.has(id) && [roomKey, ANY_ROOM].includes(this.#claims.get(id)!));
  }
}
