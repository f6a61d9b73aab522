// Who has not heard yet of a new key goes on writing under the old one, and nobody reads that. When this device gets the new
// key it sends those messages again.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowSeconds } from '#src/core/clock.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { resentRootName } from '#src/core/names/kv-prefixes.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { epochKeyCommitment } from '#src/community/protocol/keys/entity-ids.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { filterRetiredEpochRows } from '../opening/filter-retired-epoch-rows.ts';
import { removeOutboxEntry } from '../outbox/channel-outbox.ts';
import type { ChannelRumor } from '../store/community-store.ts';
import { queryChannelRumors } from '../store/query-channel-rumors.ts';
import { removeStoredRumors } from '../store/remove-rumors.ts';
import type { ChannelSender } from './channel-sender.ts';
import { MADE_BY_SENDING, resendInPlace } from './retry-channel-message.ts';
import { sendChannelMessage } from './send-channel-message.ts';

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
  let count = 0;
  for (const channel of channels) {
    const rows = await ownRecentRows(sender, channel);
    const readable = new Set(filterRetiredEpochRows(rows, channel));
    for (const row of rows) {
      const isUnderLostRoot = isLostRootOwed && !channel.isPrivate && row.epoch === community.rootEpoch;
      if (readable.has(row) && !isUnderLostRoot) continue;
      const send = readable.has(row) ? sendOnceMore : sendAnew;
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
  return (await queryChannelRumors(community.idHex, idHex, [filter])).toSorted((a, b) => a.ms - b.ms);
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
  await removeStoredRumors(sender.community.idHex, [rumorId]).catch(() => {}); // Nobody shows it.
}
