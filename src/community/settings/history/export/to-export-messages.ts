import { parseImetaTags } from '#src/core/profiles/imeta.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import type { ChatReactionGroup, ChatRow, ChatRowSet } from '#src/community/sync/rows/types.ts';
import type { ExportMessage, PendingAttachment } from './types.ts';

export interface ExportedRows {
  readonly messages: readonly ExportMessage[];
  readonly pending: readonly PendingAttachment[];
}

/** Converts messages for the file. Leaves out those that expire, because a file would keep them forever. */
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
    // Encrypted files always have to be embedded: the export doesn't contain their keys.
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
