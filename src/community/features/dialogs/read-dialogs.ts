import type { ChannelId, CommunityId, EventId } from '#src/core/contracts/ids.ts';
import { groupBy } from '#src/core/group-by.ts';
import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import type { CommunityChannel, PlainRumor } from '#src/community/protocol/types.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import { queryChannelMessagesByIds, queryThreadReplies } from '#src/community/sync/store/channel-queries.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { removeStoredRumors } from '#src/community/sync/store/remove-rumors.ts';
import { findProvenAnchors, type ReadAnchor, replacedAnchors } from './anchor-proof.ts';
import { type DialogEntry, parseDialogEntry } from './dialog-entries.ts';
import type { ReadDialogEntry } from './fold-dialogs.ts';

export interface ReadDialogs {
  readonly entries: readonly ReadDialogEntry[];
  /** The ids of those entries whose anchor is what its author has said. */
  readonly provenAnchors: ReadonlySet<EventId>;
  /** Of members with several anchors in a dialog: those messages that others have answered. */
  readonly answeredAnchors: ReadonlySet<EventId>;
  /** The channels where the anchors of such members stand. Each answer there can change which of them count. */
  readonly contested: ReadonlySet<ChannelId>;
}

/** A community can have thousands of them. Each is read once, and the page goes on meanwhile. */
const parsed = new WeakMap<PlainRumor, DialogEntry | 'none'>();

/**
 * `doubtful`: by people whom nobody knows. Of these stay the dialogs in which somebody known has written at that time, which
 * `isWrittenThen` says of a message.
 */
export async function readDialogs(
  communityIdHex: CommunityId,
  channels: readonly CommunityChannel[],
  rumors: readonly PlainRumor[],
  doubtful: readonly PlainRumor[] = [],
  isWrittenThen: (row: ChannelRumor) => boolean = () => false,
): Promise<ReadDialogs> {
  const entries = await withoutReplaced(communityIdHex, await readEntries(communityIdHex, rumors));
  const provenAnchors = await findProvenAnchors(communityIdHex, channels, anchorsAmong(entries));
  if (doubtful.length === 0) return { entries, provenAnchors, ...(await findAnswered(communityIdHex, entries)) };
  const others = await withoutReplaced(communityIdHex, await readEntries(communityIdHex, doubtful));
  const anchors = anchorsAmong([...entries, ...others]);
  const inUse = await dialogsWithMessages(communityIdHex, anchors, isWrittenThen);
  const kept = others.filter(({ entry }) => inUse.has(dialogOf(entry)));
  const alsoProven = await findProvenAnchors(communityIdHex, channels, anchorsAmong(kept));
  const all = [...entries, ...kept];
  return {
    entries: all,
    provenAnchors: new Set([...provenAnchors, ...alsoProven]),
    ...(await findAnswered(communityIdHex, all)),
  };
}

/** A message that its author has deleted leaves this device too. */
async function withoutReplaced(
  communityIdHex: CommunityId,
  entries: readonly ReadDialogEntry[],
): Promise<readonly ReadDialogEntry[]> {
  const replaced = new Set(replacedAnchors(anchorsAmong(entries)).map(({ rumor }) => rumor.rumorId));
  if (replaced.size === 0) return entries;
  await removeStoredRumors(communityIdHex, [...replaced]).catch(() => {}); // The next read does it.
  return entries.filter(({ rumor }) => !replaced.has(rumor.rumorId));
}

async function findAnswered(
  communityIdHex: CommunityId,
  entries: readonly ReadDialogEntry[],
): Promise<Pick<ReadDialogs, 'answeredAnchors' | 'contested'>> {
  const byMember = groupBy(anchorsAmong(entries), ({ entry, rumor }) => `${entry.dialogId}:${rumor.author}`);
  const rivals = [...byMember.values()]
    .filter((own) => new Set(own.map(({ entry }) => entry.anchor.id)).size > 1)
    .flat();
  const bySource = groupBy(rivals, ({ entry }) => entry.anchor.source);
  const answered = await Promise.all(
    Array.from(bySource, async ([source, own]) => {
      const authors = new Map(own.map(({ entry, rumor }) => [entry.anchor.id as string, rumor.author]));
      const replies = await queryThreadReplies(communityIdHex, source, authors.keys());
      return replies.flatMap((reply) => {
        const rootId = commentRootEventId(reply);
        return rootId && authors.has(rootId) && authors.get(rootId) !== reply.author ? [rootId as EventId] : [];
      });
    }),
  );
  return { answeredAnchors: new Set(answered.flat()), contested: new Set(bySource.keys()) };
}

export const readEntries = async (
  communityIdHex: CommunityId,
  rumors: readonly PlainRumor[],
): Promise<ReadDialogEntry[]> =>
  (
    await mapInSlices(rumors, (rumor) => {
      const entry = parsed.get(rumor) ?? parseDialogEntry(rumor.content, communityIdHex) ?? 'none';
      parsed.set(rumor, entry);
      return entry === 'none' ? [] : [{ entry, rumor }];
    })
  ).flat();

export const anchorsAmong = (entries: readonly ReadDialogEntry[]): ReadAnchor[] =>
  entries.flatMap(({ entry, rumor }) => (entry.type === 'anchor' ? [{ entry, rumor }] : []));

function dialogOf(entry: DialogEntry): string | undefined {
  if (entry.type === 'dialog') return entry.dialog.id;
  return entry.type === 'message-tags' ? undefined : entry.dialogId;
}

/** The dialogs that go on in a thread with such a message, or begin with one. */
async function dialogsWithMessages(
  communityIdHex: CommunityId,
  anchors: readonly ReadAnchor[],
  isWanted: (row: ChannelRumor) => boolean,
): Promise<ReadonlySet<string | undefined>> {
  const found = await Promise.all(
    Array.from(
      groupBy(anchors, ({ entry }) => entry.anchor.source),
      async ([source, own]) => {
        const ids = own.map(({ entry }) => entry.anchor.id);
        const messages = await queryChannelMessagesByIds(communityIdHex, source, ids);
        const answers = (await queryThreadReplies(communityIdHex, source, ids)).filter(
          ({ kind }) => kind === COMMENT_KIND,
        );
        const authors = new Map(messages.map(({ author, rumorId }) => [rumorId, author]));
        const roots = new Set([
          ...messages.filter(isWanted).map(({ rumorId }) => rumorId),
          ...answers.filter(isWanted).map(commentRootEventId),
        ]);
        // Anybody can name the messages of others.
        const isOwn = ({ entry, rumor }: ReadAnchor) => authors.get(entry.anchor.id) === rumor.author;
        return own.filter((one) => isOwn(one) && roots.has(one.entry.anchor.id)).map(({ entry }) => entry.dialogId);
      },
    ),
  );
  return new Set(found.flat());
}
