import type { ChannelId, CommunityId, EventId } from '#src/core/contracts/ids.ts';
import { groupBy } from '#src/core/group-by.ts';
import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import type { GivenRoots } from '#src/community/protocol/guestbook/given-roots.ts';
import { isAuthorOpen, oldKeyRule } from '#src/community/protocol/rules/old-key-rule.ts';
import type { Community, CommunityChannel, ControlState, PlainRumor } from '#src/community/protocol/types.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import { queryChannelMessagesByIds, queryThreadReplies } from '#src/community/sync/store/channel-queries.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { removeStoredRumors } from '#src/community/sync/store/remove-rumors.ts';
import { type DoesCount, findProvenAnchors, type MayDelete, type ReadAnchor, replacedAnchors } from './anchor-proof.ts';
import { type DialogEntry, parseDialogEntry } from './dialog-entries.ts';
import { isMadeBy, type ReadDialogEntry } from './fold-dialogs.ts';

export interface ReadDialogs {
  readonly entries: readonly ReadDialogEntry[];
  /** The ids of the entries whose anchor names a message of their author. */
  readonly provenAnchors: ReadonlySet<EventId>;
  /** For members with several anchors in a dialog: those of their messages that others have answered. */
  readonly answeredAnchors: ReadonlySet<EventId>;
  /** The channels of these anchors. Each reply there can change which of them count. */
  readonly contested: ReadonlySet<ChannelId>;
  /** Channels in which older messages may disprove an anchor. */
  readonly unseen: ReadonlySet<ChannelId>;
}

export interface DialogsToRead {
  readonly rumors: readonly PlainRumor[];
  /**
   * By authors who aren't known as members. Of these, only dialogs in which a known member has written at that time are
   * kept.
   */
  readonly doubtful?: readonly PlainRumor[];
  /** Whether a known member wrote the message under a former key. */
  readonly isWrittenThen?: (row: ChannelRumor) => boolean;
  /** By default, all replies count. */
  readonly counts?: DoesCount;
  readonly mayDelete: MayDelete;
  /** Whether somebody who was locked out may still appear to be staff. By default, nobody does. */
  readonly isStaffDoubtful?: () => Promise<boolean>;
}

interface InUse {
  readonly dialogs: ReadonlySet<string | undefined>;
  /** The ids of the entries that name a thread in use. */
  readonly anchors: ReadonlySet<EventId>;
}

const NOTHING_IN_USE: InUse = { dialogs: new Set(), anchors: new Set() };

/**
 * Which messages show that a dialog was in use under a former key. Banned members don't vouch for anything: they still
 * have the old keys, and member lists still name them.
 */
export const writtenThenIn =
  (
    community: Community,
    { banned }: Pick<ControlState, 'banned'>,
    given: GivenRoots | undefined,
  ): NonNullable<DialogsToRead['isWrittenThen']> =>
  (row) =>
    row.epoch !== community.rootEpoch &&
    !banned.has(row.author) &&
    oldKeyRule(community, row.channelIdHex, given)?.(row) === 'counts' &&
    !isAuthorOpen(community, given, row);

/** Cached, because a community can have thousands of entries. They are parsed in slices that don't block the page. */
const parsed = new WeakMap<PlainRumor, DialogEntry | 'none'>();

export async function readDialogs(
  communityIdHex: CommunityId,
  channels: readonly CommunityChannel[],
  toRead: DialogsToRead,
): Promise<ReadDialogs> {
  const { counts = () => true, doubtful = [], isWrittenThen = () => false, rumors } = toRead;
  const known = await readEntries(communityIdHex, rumors);
  const strange = await readEntries(communityIdHex, doubtful);
  const replaced = await removeReplaced(communityIdHex, anchorsAmong([...known, ...strange]), toRead);
  const isLeft = ({ rumor }: ReadDialogEntry) => !replaced.has(rumor.rumorId);
  const findProven = (entries: readonly ReadDialogEntry[]) =>
    findProvenAnchors(communityIdHex, channels, anchorsAmong(entries), toRead.mayDelete, counts);

  const entries = known.filter(isLeft);
  const first = await findProven(entries);
  const others = strange.filter(isLeft);
  const inUse =
    others.length > 0
      ? await findInUse(communityIdHex, anchorsAmong([...entries, ...others]), isWrittenThen)
      : NOTHING_IN_USE;
  // Otherwise, people who were locked out could continue or claim the dialogs of members.
  const ofMembers = new Set(entries.flatMap(({ entry }) => (entry.type === 'dialog' ? entry.dialog.id : [])));
  const kept = others.filter(({ entry, rumor }) => {
    if (entry.type === 'anchor') return inUse.anchors.has(rumor.rumorId);
    const isClaim = entry.type === 'dialog' && ofMembers.has(entry.dialog.id) && !isMadeBy(entry.dialog, rumor.author);
    return !isClaim && inUse.dialogs.has(dialogOf(entry));
  });
  const then = await findProven(kept);
  const all = [...entries, ...kept];
  return {
    entries: all,
    provenAnchors: new Set([...first.proven, ...then.proven]),
    unseen: new Set([...first.unseen, ...then.unseen]),
    ...(await findAnswered(communityIdHex, all, counts)),
  };
}

/** Removes deleted messages from this device, including those that it only received with such an entry. */
async function removeReplaced(
  communityIdHex: CommunityId,
  anchors: readonly ReadAnchor[],
  { isStaffDoubtful, mayDelete }: Pick<DialogsToRead, 'isStaffDoubtful' | 'mayDelete'>,
): Promise<ReadonlySet<EventId>> {
  const replaced = replacedAnchors(anchors, mayDelete);
  const byAuthors = replacedAnchors(anchors, () => false);
  // The device wouldn't read the messages again.
  const isDoubtful = replaced.length > byAuthors.length && (await isStaffDoubtful?.());
  const removed = isDoubtful ? byAuthors : replaced;
  for (const [source, group] of groupBy(removed, ({ entry }) => entry.anchor.source)) {
    const authors = new Set(group.map(({ entry, rumor }) => `${entry.anchor.id}:${rumor.author}`));
    const named = group.map(({ entry }) => entry.anchor.id);
    const messages = (await queryChannelMessagesByIds(communityIdHex, source, named))
      .filter(({ author, rumorId }) => authors.has(`${rumorId}:${author}`))
      .map(({ rumorId }) => rumorId);
    const ids = [...group.map(({ rumor }) => rumor.rumorId), ...messages];
    await removeStoredRumors(communityIdHex, ids).catch(() => {}); // The next read repeats it.
    if (messages.length > 0) announceWireScopes([channelScope(source)]);
  }
  return new Set(replaced.map(({ rumor }) => rumor.rumorId));
}

async function findAnswered(
  communityIdHex: CommunityId,
  entries: readonly ReadDialogEntry[],
  counts: DoesCount,
): Promise<Pick<ReadDialogs, 'answeredAnchors' | 'contested'>> {
  const byMember = groupBy(anchorsAmong(entries), ({ entry, rumor }) => `${entry.dialogId}:${rumor.author}`);
  const rivals = [...byMember.values()]
    .filter((anchorsOfMember) => new Set(anchorsOfMember.map(({ entry }) => entry.anchor.id)).size > 1)
    .flat();
  const bySource = groupBy(rivals, ({ entry }) => entry.anchor.source);
  const answered = await Promise.all(
    Array.from(bySource, async ([source, group]) => {
      const byMessage = groupBy(group, ({ entry }): string => entry.anchor.id);
      const replies = await queryThreadReplies(communityIdHex, source, byMessage.keys());
      return replies.filter(counts).flatMap((reply) => {
        const rootId = commentRootEventId(reply);
        // If the message is gone, several members can claim to have written it.
        const isByOther = rootId && byMessage.get(rootId)?.some(({ rumor }) => rumor.author !== reply.author);
        return isByOther ? [rootId as EventId] : [];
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

/** What continues in a thread with such a message, or begins with one. */
async function findInUse(
  communityIdHex: CommunityId,
  anchors: readonly ReadAnchor[],
  isWanted: (row: ChannelRumor) => boolean,
): Promise<InUse> {
  const found = await Promise.all(
    Array.from(
      groupBy(anchors, ({ entry }) => entry.anchor.source),
      async ([source, group]) => {
        const ids = group.map(({ entry }) => entry.anchor.id);
        const messages = await queryChannelMessagesByIds(communityIdHex, source, ids);
        const answers = (await queryThreadReplies(communityIdHex, source, ids)).filter(
          ({ kind }) => kind === COMMENT_KIND,
        );
        const authors = new Map(messages.map(({ author, rumorId }) => [rumorId, author]));
        const threads = new Set([
          ...messages.filter(isWanted).map(({ rumorId }) => rumorId),
          ...answers.filter(isWanted).map(commentRootEventId),
        ]);
        // Entries can also name messages of other authors. That of a deleted message is unknown.
        const used = group.filter(({ entry }) => threads.has(entry.anchor.id));
        const own = used.filter(({ entry, rumor }) => authors.get(entry.anchor.id) === rumor.author);
        const gone = used.filter(({ entry }) => !authors.has(entry.anchor.id));
        return { dialogs: own.map(({ entry }) => entry.dialogId), anchors: [...own, ...gone] };
      },
    ),
  );
  return {
    dialogs: new Set(found.flatMap(({ dialogs }) => dialogs)),
    anchors: new Set(found.flatMap(({ anchors: used }) => used.map(({ rumor }) => rumor.rumorId))),
  };
}
