// A closed conversation stays out of the list until somebody writes in it again.
import type { ClosedDmMark } from '#src/core/config/app-config.ts';
import { isFarAhead } from '../protocol/rumor.ts';
import type { DmConversationKey } from '../types.ts';

/** The newest message of a conversation that is known. */
export interface LatestMarker {
  readonly id?: string;
  /** Unix seconds. */
  readonly created_at: number;
}

export interface MarkedConversation {
  readonly key: DmConversationKey;
  /** Nothing when no message is known. */
  readonly latest: LatestMarker | undefined;
}

/** Messages that were there when it was closed, and older ones that come late, don't open it. */
export function closedDmHides(closed: ClosedDmMark | undefined, latest: LatestMarker | undefined): boolean {
  // A date far ahead would hide all that is ever written.
  if (!closed || isFarAhead(closed.createdAt)) return false;
  // Devices can disagree about when it came.
  if (latest?.id && latest.id === closed.eventId) return true;
  if (!latest || latest.created_at < closed.createdAt) return true;
  if (latest.created_at > closed.createdAt) return false;
  return !closed.eventId || !latest.id;
}
