// Members who don't have a new key yet keep writing under the old one, where no one reads. When this device receives
// the new key, it sends those messages again. It does the same for messages that were written in time but sent too
// late.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { resentRootName } from '#src/core/names/kv-prefixes.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { epochKeyCommitment } from '#src/community/protocol/keys/entity-ids.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { filterRetiredEpochRows } from '../opening/filter-retired-epoch-rows.ts';
import { getOutboxEntry, removeOutboxEntry } from '../outbox/channel-outbox.ts';
import { type ChannelRumor, channelOf, communityStore } from '../store/community-store.ts';
import { queryChannelRumors } from '../store/query-channel-rumors.ts';
import type { ChannelSender } from './channel-sender.ts';
import { lateSendsSince } from './late-sends.ts';
import { MADE_BY_SENDING, resendInPlace } from './retry-channel-message.ts';
import { sendChannelMessage } from './send-channel-message.ts';
import { withdrawMessage } from './withdraw-message.ts';

/** Messages older than this aren't sent again. */
const RECENT_SECS = 604_800;

export interface CommunitySender extends Omit<ChannelSender, 'channel'> {
  /** See `lostRootOf`. */
  readonly lostRoot: Uint8Array | undefined;
}

/** Resolves to the number of messages. Skips those that may not be sent any more. */
export async function resendUnreadMessages(sender: CommunitySender): Promise<number> {
  const { community, state } = sender;
  const channels = buildCommunityChannelList(community, state);
  const lostName = lostRootName(sender);
  const isLostRootOwed = lostName !== undefined && !(await readFolded(lostName));
  /** Replies and reactions refer to messages by id. */
  const newIds = new Map<string, EventId>();
  const lateSends = await lateSendsSince(nowSeconds() - RECENT_SECS);
  const written = await channelsOfOwnRows(sender);
  let count = 0;
  for (const channel of channels) {
    if (!written.has(channel.idHex)) continue;
    const rows = await ownRecentRows(sender, channel);
    const readable = new Set(filterRetiredEpochRows(rows, channel));
    const asSent = rows.map(({ createdAt, epoch, rumorId }) => {
      // Failed messages haven't been sent yet.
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

/** A name for the root that lost against the current one; `undefined` if there is none. */
function lostRootName({ community, lostRoot, user }: CommunitySender): string | undefined {
  const { idHex, rootEpoch } = community;
  const commitment = lostRoot && bytesToHex(epochKeyCommitment(rootEpoch, lostRoot));
  return commitment && resentRootName(user.pubkey, idHex, rootEpoch, commitment);
}

const ownRecentFilter = ({ user }: CommunitySender) => ({
  authors: [user.pubkey],
  since: nowSeconds() - RECENT_SECS,
});

/** Most members write in few of a community's channels. */
async function channelsOfOwnRows(sender: CommunitySender): Promise<ReadonlySet<ChannelId | undefined>> {
  const events = await communityStore(sender.community.idHex).query([ownRecentFilter(sender)]);
  return new Set(events.map(channelOf));
}

async function ownRecentRows(sender: CommunitySender, { idHex }: CommunityChannel): Promise<ChannelRumor[]> {
  const rows = await queryChannelRumors(sender.community.idHex, idHex, [ownRecentFilter(sender)]);
  const deletions = rows.filter(({ kind }) => kind === DELETION_KIND);
  const deleted = new Set(deletions.map(({ tags }) => tagValue(tags, 'e')));
  return rows.filter(({ rumorId }) => !deleted.has(rumorId)).toSorted((a, b) => a.ms - b.ms);
}

/** Sends the same message under another root. Copies on relays can't be read by anyone. */
async function sendOnceMore(sender: ChannelSender, row: ChannelRumor): Promise<void> {
  removeOutboxEntry(row.rumorId);
  await resendInPlace(sender, row);
}

async function sendAnew(sender: ChannelSender, row: ChannelRumor, newIds: Map<string, EventId>): Promise<void> {
  const { content, kind, ms, rumorId, tags } = row;
  const extraTags = tags
    .filter(([name]) => !MADE_BY_SENDING.has(name))
    .map((tag) => tag.map((value) => newIds.get(value) ?? value));
  // Keeps the original time, so that all of the account's devices create the identical message.
  const sent = await sendChannelMessage(sender, { content, kind, extraTags, ms, bypassRateLimit: true }, rumorId);
  newIds.set(rumorId, sent.rumorId);
  removeOutboxEntry(rumorId);
  // It isn't shown anywhere.
  await withdrawMessage(sender.community.idHex, sender.channel.idHex, rumorId).catch(() => {});
}

/** Some members may have read the message under the old key, so it is also deleted there to avoid duplicates. */
async function sendInPlaceOf(sender: ChannelSender, row: ChannelRumor, newIds: Map<string, EventId>): Promise<void> {
  await sendAnew(sender, row, newIds);
  const { kind: targetKind, rumorId: target } = row;
  if (targetKind === DELETION_KIND) return;
  await sendChannelMessage(sender, { kind: DELETION_KIND, content: '', target, targetKind });
}
