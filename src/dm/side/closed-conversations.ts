// A closed conversation stays hidden from the list until someone writes in it again.
import type { ClosedDmMark } from '#src/core/config/app-config.ts';
import { isFarAhead } from '../protocol/rumor.ts';
import type { DmConversationKey } from '../types.ts';

/** The newest known message of a conversation. */
export interface LatestMarker {
  readonly id?: string;
  /** Unix seconds. */
  readonly created_at: number;
}

export interface MarkedConversation {
  readonly key: DmConversationKey;
  /** Undefined when no message is known. */
  readonly latest: LatestMarker | undefined;
}

/** Messages from before the conversation was closed don't reopen it, even if they arrive late. */
export function closedDmHides(closed: ClosedDmMark | undefined, latest: LatestMarker | undefined): boolean {
  // A date far ahead would hide all new messages.
  if (!closed || isFarAhead(closed.createdAt)) return false;
  // Compared by id, because devices can disagree about when it arrived.
  if (latest?.id && latest.id === closed.eventId) return true;
  if (!latest || latest.created_at < closed.createdAt) return true;
  if (latest.created_at > closed.createdAt) return false;
  return !closed.eventId || !latest.id;
}
