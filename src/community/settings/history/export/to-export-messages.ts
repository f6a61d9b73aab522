import { parseImetaTags } from '#src/core/profiles/imeta.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import type { ChatReactionGroup, ChatRow, ChatRowSet } from '#src/community/sync/rows/types.ts';
import type { ExportMessage, PendingAttachment } from './types.ts';

export interface ExportedRows {
  readonly messages: readonly ExportMessage[];
  readonly pending: readonly PendingAttachment[];
}

/** The messages as the file has them, without those that are to disappear: a file would keep them for ever. */
export function toExportMessages({
  messages,
  quarantined,
  reactions,
}: Pick<ChatRowSet, 'messages' | 'quarantined' | 'reactions'>): ExportedRows {
  const pending: PendingAttachment[] = [];
  const lasting = messages.filter(({ tags }) => expirationOf(tags) === undefined);
  const exported = lasting.map((row) => ({
    ...toMessage(row, reactions.get(row.rumorId), pending),
    ...(quarantined.has(row.rumorId) && { folded: true as const }),
  }));
  return { messages: exported, pending };
}

function toMessage(
  row: ChatRow,
  reactions: ReadonlyMap<string, ChatReactionGroup> | undefined,
  pending: PendingAttachment[],
): ExportMessage {
  const { author, content, kind, ms, rumorId, tags } = row;
  const replyTo = commentRootEventId(row);
  const attachments = Array.from(parseImetaTags(tags).values(), ({ encryption, mime, name, url }) => {
    const attachment = { url, ...(mime && { mime }), ...(name && { name }) };
    // Without its key, which is not in the file, an encrypted one would be of no use to anybody.
    if (encryption || !mime || mime.startsWith('image/')) pending.push({ attachment, encryption });
    return attachment;
  });
  return {
    rumorId,
    author,
    ms,
    kind,
    content,
    ...(tags.some(([name]) => name === 'edited') && { edited: true }),
    ...(replyTo && { replyTo }),
    reactions: Array.from(reactions ?? [], ([emoji, { reactors }]) => ({ emoji, count: reactors.size })),
    attachments,
  };
}
