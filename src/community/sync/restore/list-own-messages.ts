// Lists this account's messages in a community's channels, except for deleted ones.
import { nowSeconds } from '#src/core/clock.ts';
import { restorePositionName } from '#src/core/names/kv-prefixes.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { secretKv } from '#src/core/vault/secret-kv.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { loadWriterKeys } from '../keys/writer-keys.ts';
import { filterRetiredEpochRows } from '../opening/filter-retired-epoch-rows.ts';
import { getOutboxEntry, outboxReady } from '../outbox/channel-outbox.ts';
import { signingGroupOf } from '../send/signing-group.ts';
import { CHANNEL_MESSAGE_KINDS, CHANNEL_SIDE_KINDS } from '../store/channel-kinds.ts';
import { type ChannelRumor, channelOf, communityStore, toChannelRumor } from '../store/community-store.ts';
import { forgetCachedSeals } from '../store/seal-cache.ts';
import { findDeleted } from './find-deleted.ts';
import { type OwnRumor, ownRumorOf } from './own-rumor.ts';
import type { ListedRumors, RestoreContext } from './types.ts';

/** How long relays remember that a message was deleted: 90 days. */
const KEPT_SECS = 7_776_000;
/**
 * Members' devices are informed of deletions for 30 days. Devices that were offline for longer may have missed some.
 */
const LONGEST_ABSENCE_SECS = 2_160_000;
/** Margin for devices that are rarely used. */
const FORGETTING_SECS = 2_592_000;
/** Newer messages may still be on their way. */
const ON_ITS_WAY_SECS = 60;
/** Relays reject requests with many more ids. */
const NEWEST = 30;
const OLDER = 70;
const KINDS = [...CHANNEL_MESSAGE_KINDS, ...CHANNEL_SIDE_KINDS];

/** All times are in unix seconds. */
interface Position {
  /** Messages down to here have been checked. `undefined` to start over. */
  readonly below?: number;
  readonly lookedAt: number;
  /** Older messages may have been deleted without this device knowing. */
  readonly sureSince?: number;
}

/** Always returns the latest messages, and some of the others. */
export async function listOwnMessages(context: RestoreContext): Promise<ListedRumors<OwnRumor>> {
  const { community, me } = context;
  const name = restorePositionName(me, community.idHex);
  const last = await readFolded<Position>(name);
  const lookedAt = nowSeconds();
  const wasAway = last !== undefined && lookedAt - last.lookedAt > LONGEST_ABSENCE_SECS;
  const sureSince = wasAway ? lookedAt - LONGEST_ABSENCE_SECS : last?.sureSince;
  const since = Math.max(lookedAt - KEPT_SECS, sureSince ?? 0);

  const newest = await ownRows(context, since, lookedAt - ON_ITS_WAY_SECS, NEWEST);
  const until = Math.min(last?.below ?? Infinity, newest.at(-1)?.createdAt ?? 0);
  const older = newest.length < NEWEST ? [] : await ownRows(context, since, until, OLDER);
  const hasMore = older.length === OLDER;
  const below = hasMore ? Math.min(older.at(-1)!.createdAt, until - 1) : undefined;
  await writeFolded(name, { lookedAt, ...(below && { below }), ...(sureSince && { sureSince }) } satisfies Position);
  if (!context.localSecret && !hasMore) await forgetOldSeals(context, lookedAt - KEPT_SECS);
  const rows = [...new Map([...newest, ...older].map((row) => [row.rumorId, row])).values()];
  return { owed: await withoutTakenBack(context, rows), hasMore };
}

/** Newest first. */
async function ownRows(
  { community, me }: RestoreContext,
  since: number,
  until: number,
  limit: number,
): Promise<ChannelRumor[]> {
  const events = await communityStore(community.idHex).query([{ kinds: KINDS, authors: [me], since, until, limit }]);
  return events.flatMap((event) => {
    const channelId = channelOf(event);
    return channelId ? toChannelRumor(event, channelId) : [];
  });
}

/** The seals were kept to avoid prompting the user for another signature. */
async function forgetOldSeals(context: RestoreContext, until: number): Promise<void> {
  const rows = await ownRows(context, until - FORGETTING_SECS, until, OLDER);
  await Promise.all(rows.map(({ rumorId }) => forgetCachedSeals([context.community.idHex], rumorId)));
}

async function withoutTakenBack(context: RestoreContext, rows: readonly ChannelRumor[]): Promise<OwnRumor[]> {
  const { community, control } = context;
  await Promise.all([outboxReady(), loadWriterKeys(secretKv(getLocalDb().kv))]);
  const channels = new Map(buildCommunityChannelList(community, control).map((channel) => [channel.idHex, channel]));
  const deleted = await findDeleted(context, rows);
  const standing = rows.filter(
    ({ rumorId, tags }) =>
      !deleted.has(rumorId) &&
      !isExpired(tags, nowSeconds() + ON_ITS_WAY_SECS) &&
      // It is being delivered, or the user knows that sending has failed.
      !getOutboxEntry(rumorId),
  );
  const owed = await Promise.all(
    standing.map(async (row) => {
      const channel = channels.get(row.channelIdHex);
      const streamKey = channel && isReadable(row, channel) && streamKeyOf(context, channel, row);
      return streamKey ? ownRumorOf(context, row, streamKey) : undefined;
    }),
  );
  // Without the owner key, it can't be determined whether a message was deleted.
  return owed.flatMap((thing) => (thing && thing.owners.length > 0 ? thing : []));
}

const isReadable = (row: ChannelRumor, channel: CommunityChannel): boolean =>
  filterRetiredEpochRows([row], channel).length > 0;

const streamKeyOf = ({ community, control }: RestoreContext, channel: CommunityChannel, row: ChannelRumor) =>
  signingGroupOf(community.idHex, channel, control, { epoch: String(row.epoch), tags: row.tags });
