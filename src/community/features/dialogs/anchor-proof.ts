// A dialog goes on in the thread of one message. Whoever says which brings the message itself along, so that nobody can
// make up what another has said, and members can read it although they have not scrolled so far.
import { utf8ToBytes } from '@noble/hashes/utils.js';
import type { ChannelId, CommunityId, EventId } from '#src/core/contracts/ids.ts';
import { groupBy } from '#src/core/group-by.ts';
import { CHAT_MESSAGE_KIND } from '#src/core/nostr/kinds.ts';
import { payloadLength } from '#src/core/nostr/nip44.ts';
import { isRemovedMessage } from '#src/core/store/removed-messages.ts';
import type { CommunityChannel, OpenedRumorRow, PlainRumor } from '#src/community/protocol/types.ts';
import { openChatBatch } from '#src/community/sync/opening/open-chat-batch.ts';
import { queryChannelMessagesByIds } from '#src/community/sync/store/channel-queries.ts';
import { ingestChannelMessages } from '#src/community/sync/store/ingest-channel-messages.ts';
import type { AnchorEntry } from './dialog-entries.ts';

export interface ReadAnchor {
  readonly entry: AnchorEntry;
  readonly rumor: PlainRumor;
}

/** What takes the place of an entry whose message is deleted: the dialog still goes on in the thread. */
export const withoutMessage = ({ anchor, dialogId, proof, type }: Omit<AnchorEntry, 'app' | 'community'>) => ({
  type,
  dialogId,
  anchor,
  proof: { ...proof, content: '' },
});

export const holdsMessage = ({ entry }: ReadAnchor): boolean => entry.proof.content !== '';

/** Those whose author has deleted the message since. */
export function replacedAnchors(anchors: readonly ReadAnchor[]): readonly ReadAnchor[] {
  const keyOf = ({ entry, rumor }: ReadAnchor) => `${entry.dialogId}:${entry.anchor.id}:${rumor.author}`;
  const emptiedMs = new Map<string, number>();
  for (const anchor of anchors) {
    const key = keyOf(anchor);
    if (!holdsMessage(anchor)) emptiedMs.set(key, Math.max(anchor.rumor.ms, emptiedMs.get(key) ?? 0));
  }
  return anchors.filter((anchor) => holdsMessage(anchor) && anchor.rumor.ms < (emptiedMs.get(keyOf(anchor)) ?? 0));
}

/**
 * The ids of those entries whose author has written the message that they name. What was missing of these is kept. An entry
 * without the message is believed as long as nobody here knows that.
 */
export async function findProvenAnchors(
  communityIdHex: CommunityId,
  channels: readonly CommunityChannel[],
  anchors: readonly ReadAnchor[],
): Promise<ReadonlySet<EventId>> {
  const proven = new Set<EventId>();
  for (const [source, own] of groupBy(anchors, ({ entry }) => entry.anchor.source)) {
    const channel = channels.find(({ idHex }) => idHex === source);
    if (!channel) continue;
    const messages = await openAnchors(communityIdHex, channel, own);
    for (const { entry, rumor } of own) {
      const message = messages.get(entry.anchor.id);
      const isProven = message
        ? message.author === rumor.author && message.kind === CHAT_MESSAGE_KIND
        : !holdsMessage({ entry, rumor });
      if (isProven) proven.add(rumor.rumorId);
    }
  }
  return proven;
}

/** What the device has is genuine, so only the proofs of other messages are opened. */
async function openAnchors(
  communityIdHex: CommunityId,
  channel: CommunityChannel,
  anchors: readonly ReadAnchor[],
): Promise<ReadonlyMap<EventId, PlainRumor>> {
  const ids = new Set(anchors.map(({ entry }) => entry.anchor.id));
  const stored: readonly PlainRumor[] = await queryChannelMessagesByIds(communityIdHex, channel.idHex, ids);
  const known = new Map(stored.map((row) => [row.rumorId, row]));
  const proofs = anchors.flatMap((one) =>
    known.has(one.entry.anchor.id) || !holdsMessage(one) ? [] : one.entry.proof,
  );
  const opened = proofs.length > 0 ? await openChatBatch(proofs, channel) : [];
  const named = opened.filter(({ rumorId }) => ids.has(rumorId));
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
