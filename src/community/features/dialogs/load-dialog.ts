// Reads a dialog's messages from the device's store, without any relay.
import type { ChannelId, CommunityId, EventId } from '#src/core/contracts/ids.ts';
import { groupBy } from '#src/core/group-by.ts';
import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import {
  loadChannelMessagesById,
  queryChannelMessagesByIds,
  queryThreadReplies,
} from '#src/community/sync/store/channel-queries.ts';
import type { DialogMessageRef } from './dialog-entries.ts';
import type { FoldedDialog } from './fold-dialogs.ts';

/** Includes the messages in whose threads the dialog continues. */
export const dialogRefs = ({ anchors, messages }: Pick<FoldedDialog, 'anchors' | 'messages'>): DialogMessageRef[] => [
  ...messages,
  ...anchors,
];

/** The messages and the threads that contain them, by channel. */
export async function loadDialogRows(
  communityIdHex: CommunityId,
  refs: readonly DialogMessageRef[],
  signal: AbortSignal,
): Promise<(readonly [ChannelId, readonly PlainRumor[]])[]> {
  const read = async (channelId: ChannelId, ids: readonly EventId[]) => {
    const messages = await loadChannelMessagesById(communityIdHex, channelId, ids, { signal });
    const replies = await queryThreadReplies(communityIdHex, channelId, withRoots(ids, messages), { signal });
    const rows = new Map([...messages, ...replies].map((row) => [row.rumorId, row]));
    return [channelId, [...rows.values()]] as const;
  };
  return Promise.all(Array.from(idsByChannel(refs), ([channelId, ids]) => read(channelId, ids)));
}

export interface DialogSources {
  /** Stored messages, and the first messages of all their threads, which may have been deleted. */
  readonly known: ReadonlyMap<ChannelId, readonly EventId[]>;
  readonly missing: readonly DialogMessageRef[];
}

export async function findDialogSources(
  communityIdHex: CommunityId,
  dialog: Pick<FoldedDialog, 'anchors' | 'messages'>,
  signal: AbortSignal,
): Promise<DialogSources> {
  const threads = new Set(dialog.anchors.map(({ id }) => id));
  const found = await Promise.all(
    Array.from(idsByChannel(dialogRefs(dialog)), async ([channelId, ids]) => {
      const messages = await queryChannelMessagesByIds(communityIdHex, channelId, ids, { signal });
      const stored = new Set(messages.map(({ rumorId }) => rumorId));
      const known = ids.filter((id) => stored.has(id) || threads.has(id));
      return [channelId, withRoots(known, messages)] as const;
    }),
  );
  const known = new Map(found);
  return { known, missing: dialog.messages.filter(({ id, source }) => !known.get(source)?.includes(id)) };
}

const idsByChannel = (refs: readonly DialogMessageRef[]): ReadonlyMap<ChannelId, readonly EventId[]> =>
  new Map(
    Array.from(
      groupBy(refs, ({ source }) => source),
      ([channelId, group]) => [channelId, group.map(({ id }) => id)],
    ),
  );

const withRoots = (ids: readonly EventId[], messages: readonly PlainRumor[]): EventId[] => {
  const roots = messages.flatMap(({ kind, tags }) => (kind === COMMENT_KIND ? (tagValue(tags, 'E') ?? []) : []));
  return [...new Set([...ids, ...(roots as EventId[])])].sort();
};
