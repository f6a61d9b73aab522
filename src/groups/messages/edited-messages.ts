// Editing a group message creates a new event and deletes the old one. The new event lists the ids of older versions.
// So nobody sees both if the deletion is late or lost, and replies and reactions to an old version aren't lost.
import { nowSeconds } from '#src/core/clock.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

const EDITED_TAG = 'edited';
const MAX_FORMER = 20;

type Message = Pick<TimelineMessage, 'id' | 'pubkey' | 'tags'>;

/** Newest first. */
export const formerIdsOf = ({ tags }: Pick<Message, 'tags'>): readonly string[] =>
  tags.find(([name]) => name === EDITED_TAG)?.slice(2, 2 + MAX_FORMER) ?? [];

export const isEdited = ({ tags }: Pick<Message, 'tags'>): boolean => tags.some(([name]) => name === EDITED_TAG);

export const tagsOfEdited = (message: Message): string[][] => [
  ...message.tags.filter(([name]) => name !== EDITED_TAG && name !== 'client'),
  [EDITED_TAG, String(nowSeconds()), message.id, ...formerIdsOf(message)].slice(0, 2 + MAX_FORMER),
];

/** The authors of messages that aren't loaded, by message id. */
export type FormerAuthors = Readonly<Record<string, string>>;

/**
 * Maps the ids of edited messages to those of newer versions. Anyone can list any id as an older version, so it only
 * counts if the author of the old message is known and the same.
 */
export function findSuccessors(
  messages: readonly Message[],
  authorOf: (id: string) => string | undefined,
): ReadonlyMap<string, string> {
  const successors = new Map<string, string>();
  for (const message of messages) {
    for (const former of formerIdsOf(message)) {
      if (authorOf(former) === message.pubkey) successors.set(former, message.id);
    }
  }
  return successors;
}

const REPLACED_BY_TAG = 'replaced-by';

/** Added to the deletion of an edited message, so that clients which have neither version find the new one. */
export const replacedByTag = (id: string): string[] => [REPLACED_BY_TAG, id];

export const replacementIdsIn = (deletions: readonly Pick<Message, 'tags'>[]): string[] =>
  deletions.flatMap(({ tags }) => tags.flatMap(([name, id]) => (name === REPLACED_BY_TAG && isHex64(id) ? [id] : [])));

/** Follows several edits of one message. */
export function currentIdOf(successors: ReadonlyMap<string, string>, id: string): string {
  let current = id;
  for (let steps = 0; steps < MAX_FORMER; steps++) {
    const next = successors.get(current);
    if (next === undefined) break;
    current = next;
  }
  return current;
}
