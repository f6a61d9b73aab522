// Messages in the threads of workspace channels.
import { VELK_DIFF_KIND } from '#src/core/nostr/velk-kinds.ts';
import { rememberPerRow } from '#src/chat/timeline/fold/remember-per-row.ts';
import { lastTargetId, velkThreadReplyTags } from '#src/chat/timeline/fold/thread-tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { isTombstoneRow } from '#src/chat/timeline/list/threads/tombstone.ts';
import { foldGroupTimeline } from '../model/fold-group-timeline.ts';
import { isVelkMessageKind } from './rows/row-kinds.ts';

/** `written`: the tags that the composer creates for a message in the channel. */
export function threadReplyTags(channelId: string, parent: TimelineMessage, written: string[][]): string[][] {
  const { pubkey } = parent;
  const place = velkThreadReplyTags(parent, channelId);
  const isNew = ([name, value]: string[]) =>
    name !== 'h' && name !== 'e' && !(name === 'p' && (value === pubkey || value === undefined));
  // The author of a thread is unknown if its first message isn't loaded.
  return [...place.filter(([name]) => name !== 'p' || !isTombstoneRow(parent)), ...written.filter(isNew)];
}

/** In threads, diffs are shown as messages too. Notices from the server are only shown in the channel. */
const asThreadMessage = rememberPerRow((event: TimelineMessage): TimelineMessage | undefined => {
  if (event.kind === VELK_DIFF_KIND) return { ...event, content: `\`\`\`diff\n${event.content}\n\`\`\`` };
  return isVelkMessageKind(event.kind) ? event : undefined;
});

export const asThreadMessages = rememberPerRow((events: readonly TimelineMessage[]): readonly TimelineMessage[] =>
  events.every((event) => asThreadMessage(event) === event)
    ? events
    : events.flatMap((event) => asThreadMessage(event) ?? []),
);

/** The first message of a thread, in its current version. */
export function threadRootIn(events: readonly TimelineMessage[], rootId: string): TimelineMessage | undefined {
  const threadEvents = events.filter(({ id, tags }) => id === rootId || lastTargetId(tags) === rootId);
  const kinds = threadEvents.flatMap(({ id, kind }) => (id === rootId ? kind : []));
  const [root] = foldGroupTimeline(threadEvents, kinds).timeline.filter(({ id }) => id === rootId);
  return root && asThreadMessage(root);
}
