// A dialog continues in the thread of one message. The entry that names this message (an anchor) contains it, so that
// nobody can invent what another member has written, and members can read it without having loaded the channel that far
// back.
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { type ChannelId, type CommunityId, type EventId, parsePubkey, type Pubkey } from '#src/core/contracts/ids.ts';
import { groupBy } from '#src/core/group-by.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { payloadLength } from '#src/core/nostr/nip44.ts';
import { isRemovedMessage } from '#src/core/store/removed-messages.ts';
import { commentRootEventId } from '#src/chat/timeline/fold/message-references.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { canManageMessagesOf } from '#src/community/protocol/rules/channel-members.ts';
import type { CommunityChannel, ControlState, OpenedRumorRow, PlainRumor } from '#src/community/protocol/types.ts';
import { openChatBatch } from '#src/community/sync/opening/open-chat-batch.ts';
import { queryChannelMessagesByIds, queryThreadReplies } from '#src/community/sync/store/channel-queries.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { ingestChannelMessages } from '#src/community/sync/store/ingest-channel-messages.ts';
import type { AnchorEntry } from './dialog-entries.ts';

export interface ReadAnchor {
  readonly entry: AnchorEntry;
  readonly rumor: PlainRumor;
}

/** Whether staff may delete what the author has written in the channel. */
export type MayDelete = (staff: Pubkey, author: Pubkey, source: ChannelId) => boolean;

export const deletionRightsIn =
  (control: ControlState): MayDelete =>
  (staff, author, source) =>
    staff !== author && !control.banned.has(staff) && canManageMessagesOf(control, staff, author, source);

/** Replaces an entry whose message was deleted. The dialog still continues in the thread. */
export const withoutMessage = ({ anchor, dialogId, proof, type }: Omit<AnchorEntry, 'app' | 'community'>) => ({
  type,
  dialogId,
  anchor,
  proof: { ...proof, content: '' },
});

export const holdsMessage = ({ entry }: ReadAnchor): boolean => entry.proof.content !== '';

/** Anchors whose message was deleted: for good if by staff, otherwise until its author names it again. */
export function replacedAnchors(anchors: readonly ReadAnchor[], mayDelete: MayDelete): readonly ReadAnchor[] {
  const keyOf = ({ entry }: ReadAnchor) => `${entry.dialogId}:${entry.anchor.id}`;
  const emptiedMs = new Map<string, Map<Pubkey, number>>();
  for (const anchor of anchors) {
    if (holdsMessage(anchor)) continue;
    const { author, ms } = anchor.rumor;
    const byMember = emptiedMs.get(keyOf(anchor)) ?? new Map<Pubkey, number>();
    emptiedMs.set(keyOf(anchor), byMember.set(author, Math.max(ms, byMember.get(author) ?? 0)));
  }
  return anchors.filter((anchor) => {
    const byMember = holdsMessage(anchor) && emptiedMs.get(keyOf(anchor));
    if (!byMember) return false;
    const { author, ms } = anchor.rumor;
    const isByStaff = (member: Pubkey) => mayDelete(member, author, anchor.entry.anchor.source);
    return ms < (byMember.get(author) ?? 0) || [...byMember.keys()].some(isByStaff);
  });
}

export interface ProvenAnchors {
  /** The ids of the entries. */
  readonly proven: ReadonlySet<EventId>;
  /**
   * Channels with messages that this device lacks, so that their anchors are only assumed to be valid. Older messages
   * loaded from there can disprove them.
   */
  readonly unseen: ReadonlySet<ChannelId>;
}

/** Whether a reply counts. People who were locked out can still write some. */
export type DoesCount = (reply: ChannelRumor) => boolean;

/**
 * Finds the entries whose author wrote the message that they name, and stores messages that this device lacked. An
 * entry without its message is accepted while the message is unknown here, unless the replies name another author. It is
 * also accepted if its author may delete the message.
 */
export async function findProvenAnchors(
  communityIdHex: CommunityId,
  channels: readonly CommunityChannel[],
  anchors: readonly ReadAnchor[],
  mayDelete: MayDelete,
  counts: DoesCount,
): Promise<ProvenAnchors> {
  const proven = new Set<EventId>();
  const unseen = new Set<ChannelId>();
  for (const [source, group] of groupBy(anchors, ({ entry }) => entry.anchor.source)) {
    const channel = channels.find(({ idHex }) => idHex === source);
    if (!channel) continue;
    const messages = await openAnchors(communityIdHex, channel, group);
    const gone = group.flatMap((anchor) =>
      holdsMessage(anchor) || messages.has(anchor.entry.anchor.id) ? [] : anchor.entry.anchor.id,
    );
    const replies = (await queryThreadReplies(communityIdHex, source, gone)).filter(counts);
    const repliesTo = groupBy(replies, commentRootEventId);
    for (const anchor of group) {
      const { entry, rumor } = anchor;
      const message = messages.get(entry.anchor.id);
      const isEmpty = !holdsMessage(anchor);
      const mayEmpty = (author: Pubkey) => isEmpty && mayDelete(rumor.author, author, source);
      const authors = message ? [] : authorsNamedBy(repliesTo.get(entry.anchor.id), rumor.author);
      const isProven = message
        ? isNamedBy(anchor, message) || mayEmpty(message.author)
        : isEmpty && (authors.length === 0 || authors.some((author) => author === rumor.author || mayEmpty(author)));
      if (isProven) proven.add(rumor.rumorId);
      if (isProven && !message) unseen.add(source);
    }
  }
  return { proven, unseen };
}

/** Who wrote the first message of a thread, according to the replies of everybody except `claimant`. */
const authorsNamedBy = (replies: readonly ChannelRumor[] = [], claimant: Pubkey): Pubkey[] =>
  replies.flatMap(({ author, tags }) => (author === claimant ? [] : (parsePubkey(tagValue(tags, 'P')) ?? [])));

const isNamedBy = ({ entry, rumor }: ReadAnchor, { author, kind, rumorId }: PlainRumor): boolean =>
  entry.anchor.id === rumorId && rumor.author === author && kind === CHAT_MESSAGE_KIND;

/** Messages stored on this device are genuine, so only the proofs of other messages are decrypted. */
async function openAnchors(
  communityIdHex: CommunityId,
  channel: CommunityChannel,
  anchors: readonly ReadAnchor[],
): Promise<ReadonlyMap<EventId, PlainRumor>> {
  const byMessage = groupBy(anchors, ({ entry }) => entry.anchor.id);
  const stored: readonly PlainRumor[] = await queryChannelMessagesByIds(
    communityIdHex,
    channel.idHex,
    byMessage.keys(),
  );
  const known = new Map(stored.map((row) => [row.rumorId, row]));
  const proofs = anchors.flatMap((one) =>
    known.has(one.entry.anchor.id) || !holdsMessage(one) ? [] : one.entry.proof,
  );
  const opened = proofs.length > 0 ? await openChatBatch(proofs, channel) : [];
  // Ignores messages by other authors: they may have deleted them since, and nobody else may restore them.
  const named = opened.filter((row) => byMessage.get(row.rumorId)?.some((anchor) => isNamedBy(anchor, row)));
  await keepMessages(communityIdHex, channel.idHex, named);
  for (const row of named) known.set(row.rumorId, row);
  return known;
}

/** If a message was deleted in the meantime, the deletion is in the store too and keeps hiding it. */
async function keepMessages(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  rows: readonly OpenedRumorRow[],
): Promise<void> {
  const kept = rows.filter((row) => row.channelIdHex === channelIdHex && !isRemovedMessage(row.rumorId));
  if (kept.length > 0) await ingestChannelMessages(communityIdHex, kept, { local: true });
}

/** Longer entries can't be encrypted and signed twice, as every entry is. */
const MAX_ENTRY_BYTES = 40_960;
/** Bytes that a message, its seal, its wrap and the entry that names it add around a text, generously rounded. */
const AROUND_BYTES = { message: 500, seal: 400, wrap: 600, entry: 700 };

/** Whether a message is short enough to be included in an entry as proof. */
export function canBeAnchor(text: string, tags: readonly (readonly string[])[]): boolean {
  const messageBytes = utf8ToBytes(JSON.stringify([text, tags])).length + AROUND_BYTES.message;
  if (messageBytes > MAX_ENTRY_BYTES) return false;
  const sealBytes = payloadLength(messageBytes) + AROUND_BYTES.seal;
  return payloadLength(sealBytes) + AROUND_BYTES.wrap + AROUND_BYTES.entry <= MAX_ENTRY_BYTES;
}
