// Who has not heard yet of a new key goes on writing under the old one, and nobody reads that. When this device gets the new
// key it sends those messages again. So it does with those that were written in time and left too late.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowSeconds } from '#src/core/clock.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { resentRootName } from '#src/core/names/kv-prefixes.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { tagValue } from '#src/chat/timeline/fold/tags.ts';
import { epochKeyCommitment } from '#src/community/protocol/keys/entity-ids.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { filterRetiredEpochRows } from '../opening/filter-retired-epoch-rows.ts';
import { getOutboxEntry, removeOutboxEntry } from '../outbox/channel-outbox.ts';
import type { ChannelRumor } from '../store/community-store.ts';
import { queryChannelRumors } from '../store/query-channel-rumors.ts';
import type { ChannelSender } from './channel-sender.ts';
import { lateSendsSince } from './late-sends.ts';
import { MADE_BY_SENDING, resendInPlace } from './retry-channel-message.ts';
import { sendChannelMessage } from './send-channel-message.ts';
import { withdrawMessage } from './withdraw-message.ts';

/** What nobody has read for longer than that is better not said any more. */
const RECENT_SECS = 604_800;

export interface CommunitySender extends Omit<ChannelSender, 'channel'> {
  /** See `lostRootOf`. */
  readonly lostRoot: Uint8Array | undefined;
}

/** Resolves to how many there were. What may not be sent any more stays as it is. */
export async function resendUnreadMessages(sender: CommunitySender): Promise<number> {
  const { community, state } = sender;
  const channels = buildCommunityChannelList(community, state);
  const lostName = lostRootName(sender);
  const isLostRootOwed = lostName !== undefined && !(await readFolded(lostName));
  /** Answers and reactions name the messages that they belong to. */
  const newIds = new Map<string, EventId>();
  const lateSends = await lateSendsSince(nowSeconds() - RECENT_SECS);
  let count = 0;
  for (const channel of channels) {
    const rows = await ownRecentRows(sender, channel);
    const readable = new Set(filterRetiredEpochRows(rows, channel));
    const asSent = rows.map(({ createdAt, epoch, rumorId }) => {
      // What has failed so far is yet to leave.
      const isWaiting = getOutboxEntry(rumorId)?.state === 'failed';
      const sentSecs = isWaiting ? nowSeconds() : (lateSends.get(rumorId) ?? 0);
      return { epoch, rumorId, createdAt: Math.max(createdAt, sentSecs) };
    });
    const inTime = new Set(filterRetiredEpochRows(asSent, channel).map(({ rumorId }) => rumorId));
    for (const row of rows) {
      const isUnderLostRoot = isLostRootOwed && !channel.isPrivate && row.epoch === community.rootEpoch;
      if (inTime.has(row.rumorId) && !isUnderLostRoot) continue;
      const missed = readable.has(row) ? sendInPlaceOf : sendAnew;
      const send = inTime.has(row.rumorId) ? sendOnceMore : missed;
      const isSent = await send({ ...sender, channel }, row, newIds).then(
        () => true,
        () => false,
      );
      if (isSent) count++;
    }
  }
  if (isLostRootOwed) await writeFolded(lostName, true);
  if (count > 0) syncLog('send', `${community.idHex.slice(0, 8)}: sent ${count} message(s) again under new keys`);
  return count;
}

/** Names the root that has lost against the present one; nothing when there was none. */
function lostRootName({ community, lostRoot, user }: CommunitySender): string | undefined {
  const { idHex, rootEpoch } = community;
  const commitment = lostRoot && bytesToHex(epochKeyCommitment(rootEpoch, lostRoot));
  return commitment && resentRootName(user.pubkey, idHex, rootEpoch, commitment);
}

async function ownRecentRows(
  { community, user }: CommunitySender,
  { idHex }: CommunityChannel,
): Promise<ChannelRumor[]> {
  const filter = { authors: [user.pubkey], since: nowSeconds() - RECENT_SECS };
  const rows = await queryChannelRumors(community.idHex, idHex, [filter]);
  const deletions = rows.filter(({ kind }) => kind === DELETION_KIND);
  const deleted = new Set(deletions.map(({ tags }) => tagValue(tags, 'e')));
  return rows.filter(({ rumorId }) => !deleted.has(rumorId)).toSorted((a, b) => a.ms - b.ms);
}

/** The same message under another root. What the relays have of it is of no use to anybody. */
async function sendOnceMore(sender: ChannelSender, row: ChannelRumor): Promise<void> {
  removeOutboxEntry(row.rumorId);
  await resendInPlace(sender, row);
}

async function sendAnew(sender: ChannelSender, row: ChannelRumor, newIds: Map<string, EventId>): Promise<void> {
  const { content, kind, ms, rumorId, tags } = row;
  const extraTags = tags
    .filter(([name]) => !MADE_BY_SENDING.has(name))
    .map((tag) => tag.map((value) => newIds.get(value) ?? value));
  // With its own time it is the same message from each device of the account that sends it again.
  const sent = await sendChannelMessage(sender, { content, kind, extraTags, ms, bypassRateLimit: true }, rumorId);
  newIds.set(rumorId, sent.rumorId);
  removeOutboxEntry(rumorId);
  await withdrawMessage(sender.community.idHex, sender.channel.idHex, rumorId).catch(() => {}); // Nobody shows it.
}

/** Some have read it under the old key after all, or will when they read the history. Nobody is to have it twice. */
async function sendInPlaceOf(sender: ChannelSender, row: ChannelRumor, newIds: Map<string, EventId>): Promise<void> {
  await sendAnew(sender, row, newIds);
  const { kind: targetKind, rumorId: target } = row;
  if (targetKind === DELETION_KIND) return;
  await sendChannelMessage(sender, { kind: DELETION_KIND, content: '', target, targetKind });
}
