import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { type Tags, tagValue } from '#src/core/nostr/tags.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import { isLooseHex64 } from '#src/chat/timeline/fold/thread-tags.ts';
import { DELETE_GROUP_EVENT_KIND } from './group-kinds.ts';

interface GroupEvent {
  readonly id: string;
  readonly pubkey: string;
  readonly kind: number;
  readonly tags: Tags;
}

export type IsGroupAdmin = (pubkey: string, groupId: string | undefined) => boolean;

/**
 * Finds out which events were deleted. Authors can delete their own events (NIP-09), and a group's admins those of its
 * members. A moderator's deletion (NIP-29) counts within its group whoever has signed it, because the group's relay only
 * accepts it from moderators.
 */
export function findDeletions(
  events: readonly GroupEvent[],
  isAdmin: IsGroupAdmin = () => false,
): (event: Pick<GroupEvent, 'id' | 'pubkey' | 'tags'>) => boolean {
  const deleters = new Map<string, string[]>();
  const removed = new Set<string>();
  for (const { kind, pubkey, tags } of events) {
    if (kind !== DELETION_KIND && kind !== DELETE_GROUP_EVENT_KIND) continue;
    for (const [name, id] of tags) {
      if (name !== 'e' || !isLooseHex64(id)) continue;
      if (kind === DELETION_KIND) appendTo(deleters, id, pubkey);
      else removed.add(`${id} ${tagValue(tags, 'h')}`);
    }
  }
  return ({ id, pubkey, tags }) => {
    const groupId = tagValue(tags, 'h');
    if (removed.has(`${id} ${groupId}`)) return true;
    return deleters.get(id)?.some((deleter) => deleter === pubkey || isAdmin(deleter, groupId)) === true;
  };
}
