import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { findDeletions } from '../model/deleted-events.ts';
import { currentIdOf, findSuccessors, type FormerAuthors } from './edited-messages.ts';

export interface GroupFold {
  /** What stands of the kinds that were asked for, in the order of the events. */
  readonly messages: readonly TimelineMessage[];
  /** The id that an edited message has now; any other id stays. */
  readonly currentIdOf: (id: string) => string;
}

/** A group without what was deleted in it, and without older versions of what was edited. */
export function foldGroupMessages(
  events: readonly TimelineMessage[],
  kinds: readonly number[],
  formerAuthors: FormerAuthors = {},
): GroupFold {
  const isDeleted = findDeletions(events);
  const candidates = events.filter(({ kind }) => kinds.includes(kind));
  const authors = new Map(events.map(({ id, pubkey }) => [id, pubkey]));
  const successors = findSuccessors(candidates, (id) => authors.get(id) ?? formerAuthors[id]);
  return {
    messages: candidates.filter((message) => !isDeleted(message) && !successors.has(message.id)),
    currentIdOf: (id) => currentIdOf(successors, id),
  };
}
