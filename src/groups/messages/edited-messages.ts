// In a group an edited message is a new event, and the old one is deleted. The new one names those whose place it takes:
// a deletion that is late or lost leaves nobody with both, and answers and reactions to the old one are not lost.
import { nowSeconds } from '#src/core/clock.ts';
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

/** By the id of a message that was edited: the id that it has now. Nobody can take the place of somebody else's. */
export function findSuccessors(messages: readonly Message[]): ReadonlyMap<string, string> {
  const authors = new Map(messages.map(({ id, pubkey }) => [id, pubkey]));
  const successors = new Map<string, string>();
  for (const message of messages) {
    for (const former of formerIdsOf(message)) {
      if ((authors.get(former) ?? message.pubkey) === message.pubkey) successors.set(former, message.id);
    }
  }
  return successors;
}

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
