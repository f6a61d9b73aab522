import type { EventId } from '#src/core/contracts/ids.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { parseAuthorityTag } from '#src/community/protocol/authority.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import type { ChatRowRules } from './types.ts';

/** The ids of messages that were deleted by their authors or by others who may do so. */
export function deletedMessageIds(
  rumors: readonly PlainRumor[],
  canDelete: NonNullable<ChatRowRules['canDelete']> = () => false,
): Set<EventId> {
  const deletions = rumors.filter(({ kind }) => kind === DELETION_KIND);
  const messages = new Map<string, PlainRumor>(deletions.length > 0 ? rumors.map((row) => [row.rumorId, row]) : []);
  return new Set(
    deletions.flatMap(({ author: deleter, ms, tags }) =>
      tags.flatMap(([name, id = '']) => {
        const message = name === 'e' ? messages.get(id) : undefined;
        if (!message) return [];
        const { author, channelIdHex, rumorId } = message;
        const deletion = { ms, citation: parseAuthorityTag(tags) };
        return deleter === author || canDelete(deleter, author, deletion, channelIdHex) ? [rumorId] : [];
      }),
    ),
  );
}
