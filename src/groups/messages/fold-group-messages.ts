import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { findDeletions, type IsGroupAdmin } from '../model/deleted-events.ts';
import { currentIdOf, findSuccessors, type FormerAuthors } from './edited-messages.ts';

export interface GroupFold {
  /** The remaining messages of the requested kinds, in the order of the events. */
  readonly messages: readonly TimelineMessage[];
  /** Returns the current id of an edited message. Other ids are returned unchanged. */
  readonly currentIdOf: (id: string) => string;
}

export interface FoldOptions {
  readonly formerAuthors?: FormerAuthors;
  readonly isAdmin?: IsGroupAdmin;
}

/** The messages of a group without deleted ones and old versions. */
export function foldGroupMessages(
  events: readonly TimelineMessage[],
  kinds: readonly number[],
  { formerAuthors = {}, isAdmin }: FoldOptions = {},
): GroupFold {
  const isDeleted = findDeletions(events, isAdmin);
  const candidates = events.filter(({ kind }) => kinds.includes(kind));
  const authors = new Map(events.map(({ id, pubkey }) => [id, pubkey]));
  const successors = findSuccessors(candidates, (id) => authors.get(id) ?? formerAuthors[id]);
  return {
    messages: candidates.filter((message) => !isDeleted(message) && !successors.has(message.id)),
    currentIdOf: (id) => currentIdOf(successors, id),
  };
}
