// In a group an edited message is a new event, and the old one is deleted. The new one names those whose place it takes:
// a deletion that is late or lost leaves nobody with both, and answers and reactions to the old one are not lost.
import { nowSeconds } from '#src/core/clock.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';

const EDITED_TAG = 'edited';
const MAX_FORMER = 20;

type Message = Pick<TimelineMessage, 'id' | 'pubkey' | 'tags'>;

/** The newest first. */
export const formerIdsOf = ({ tags }: Pick<Message, 'tags'>): readonly string[] =>
  tags.find(([name]) => name === EDITED_TAG)?.slice(2, 2 + MAX_FORMER) ?? [];

export const isEdited = ({ tags }: Pick<Message, 'tags'>): boolean => tags.some(([name]) => name === EDITED_TAG);

export const tagsOfEdited = (message: Message): string[][] => [
  ...message.tags.filter(([name]) => name !== EDITED_TAG && name !== 'client'),
  [EDITED_TAG, String(nowSeconds()), message.id, ...formerIdsOf(message)].slice(0, 2 + MAX_FORMER),
];

/** Who wrote messages that aren't loaded, by id. */
export type FormerAuthors = Readonly<Record<string, string>>;

/**
 * By the id of a message that was edited: the id that it has now. Anybody can name any message, so a successor counts only
 * when the author of the old one is known and the same.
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

/** On the deletion of an edited message. Whoever has neither finds the new one by it. */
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
