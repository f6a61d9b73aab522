// A dialog goes on in the thread of one message. Whoever says which brings the message itself along, so that nobody can
// make up what another has said, and members can read it although they have not scrolled so far.
import { utf8ToBytes } from '@noble/hashes/utils.js';
import type { ChannelId, CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { groupBy } from '#src/core/group-by.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { payloadLength } from '#src/core/nostr/nip44.ts';
import { isRemovedMessage } from '#src/core/store/removed-messages.ts';
import { canManageMessagesOf } from '#src/community/protocol/rules/channel-members.ts';
import type { CommunityChannel, ControlState, OpenedRumorRow, PlainRumor } from '#src/community/protocol/types.ts';
import { openChatBatch } from '#src/community/sync/opening/open-chat-batch.ts';
import { queryChannelMessagesByIds } from '#src/community/sync/store/channel-queries.ts';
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

/** What takes the place of an entry whose message is deleted: the dialog still goes on in the thread. */
export const withoutMessage = ({ anchor, dialogId, proof, type }: Omit<AnchorEntry, 'app' | 'community'>) => ({
  type,
  dialogId,
  anchor,
  proof: { ...proof, content: '' },
});

export const holdsMessage = ({ entry }: ReadAnchor): boolean => entry.proof.content !== '';

/** Those whose message has been deleted: by staff for good, by its author until they name it again. */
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
  /** The channels of messages that are only believed to exist. Older messages that come from there can disprove it. */
  readonly unseen: ReadonlySet<ChannelId>;
}

/**
 * Those entries whose author has written the message that they name. What was missing of these is kept. An entry without the
 * message is believed as long as nobody here knows that, and also counts when it is by staff.
 */
export async function findProvenAnchors(
  communityIdHex: CommunityId,
  channels: readonly CommunityChannel[],
  anchors: readonly ReadAnchor[],
  mayDelete: MayDelete,
): Promise<ProvenAnchors> {
  const proven = new Set<EventId>();
  const unseen = new Set<ChannelId>();
  for (const [source, own] of groupBy(anchors, ({ entry }) => entry.anchor.source)) {
    const channel = channels.find(({ idHex }) => idHex === source);
    if (!channel) continue;
    const messages = await openAnchors(communityIdHex, channel, own);
    for (const anchor of own) {
      const { entry, rumor } = anchor;
      const message = messages.get(entry.anchor.id);
      const isEmpty = !holdsMessage(anchor);
      const isProven = message
        ? isNamedBy(anchor, message) || (isEmpty && mayDelete(rumor.author, message.author, source))
        : isEmpty;
      if (isProven) proven.add(rumor.rumorId);
      if (isProven && !message) unseen.add(source);
    }
  }
  return { proven, unseen };
}

const isNamedBy = ({ entry, rumor }: ReadAnchor, { author, kind, rumorId }: PlainRumor): boolean =>
  entry.anchor.id === rumorId && rumor.author === author && kind === CHAT_MESSAGE_KIND;

/** What the device has is genuine, so only the proofs of other messages are opened. */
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
  // Nobody brings back what others have written, and may have deleted since.
  const named = opened.filter((row) => byMessage.get(row.rumorId)?.some((anchor) => isNamedBy(anchor, row)));
  await keepMessages(communityIdHex, channel.idHex, named);
  for (const row of named) known.set(row.rumorId, row);
  return known;
}

/** Whatever has deleted one of them meanwhile is in the store too, and goes on hiding it. */
async function keepMessages(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  rows: readonly OpenedRumorRow[],
): Promise<void> {
  const kept = rows.filter((row) => row.channelIdHex === channelIdHex && !isRemovedMessage(row.rumorId));
  if (kept.length > 0) await ingestChannelMessages(communityIdHex, kept, { local: true });
}

/** More than this can't be encrypted and signed twice, as every entry is. */
const MAX_ENTRY_BYTES = 40_960;
/** What stands around a text in a message, its seal, its wrap and the entry that names it, with room to spare. */
const AROUND_BYTES = { message: 500, seal: 400, wrap: 600, entry: 700 };

/** Whether a message is short enough for others to see that it was really written. */
export function canBeAnchor(text: string, tags: readonly (readonly string[])[]): boolean {
  const messageBytes = utf8ToBytes(JSON.stringify([text, tags])).length + AROUND_BYTES.message;
  if (messageBytes > MAX_ENTRY_BYTES) return false;
  const sealBytes = payloadLength(messageBytes) + AROUND_BYTES.seal;
  return payloadLength(sealBytes) + AROUND_BYTES.wrap + AROUND_BYTES.entry <= MAX_ENTRY_BYTES;
}
