// Removes all data of a deleted channel from this device, and the account's own messages and files from relays and
// media servers.
import { getLogins } from '#src/accounts/login/logins.ts';
import { deviceMs, steadyMs } from '#src/core/clock.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { KvStore } from '#src/core/contracts/store.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { mediaHashOfUrl } from '#src/core/media/media-hash.ts';
import { channelDeletedName } from '#src/core/names/kv-prefixes.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { forgetRenderCacheFor } from '#src/chat/render/text/render-token-cache.ts';
import { deleteBlossomBlobs } from '#src/media/upload/delete-from-blossom.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import { deletedCommunityChannels } from '../../channels/build-channel-list.ts';
import { foldControlPlaneExhaustive } from '../../control/fold-whole-control.ts';
import { forgetOpenedChatRumor } from '../../opening/opened-wraps.ts';
import { outboxEntriesOf, outboxReady, removeOutboxEntry } from '../../outbox/channel-outbox.ts';
import type { KeyAccess } from '../../rekey/types.ts';
import { wereNewKeysDeleted } from '../../rekey/were-new-keys-deleted.ts';
import { relayOperations } from '../../send/retract-wraps.ts';
import { hasWrapOwnKey } from '../../send/wrap-owner-keys.ts';
import { queryChannelPage } from '../../store/channel-queries.ts';
import { type ChannelRumor, toUnsignedEvent } from '../../store/community-store.ts';
import { collectMediaRefs } from '../../store/local/media-refs.ts';
import { findMediaSharers, releaseUnsharedMedia } from '../../store/local/media-release.ts';
import { forgetDecryptedPlaintext } from '#src/core/store/plaintext-memo.ts';
import { clearChannelSnapshots } from '../../store/local/purge-snapshots.ts';
import { removeStoredRumors } from '../../store/remove-rumors.ts';
import { forgetCachedSeals } from '../../store/seal-cache.ts';
import { isCurrentRoot } from '../../wire/check-keys.ts';
import { drainScrubQueue, queueScrub } from './scrub-queue.ts';

const MAX_ROWS = 50_000;
/** How long an unreachable relay may still return entries that contradict the deletion: 30 days. */
const DOUBT_MS = 2_592_000_000;
const RETRY_MS = 3_600_000;

/** Deleted channels purged by this page, by account and channel. */
const purged = new Set<string>();
/** When relays were last queried for whether channels are really deleted, by community, in `steadyMs`. */
const askedMs = new Map<string, number>();

/** Purges each deleted channel once. Failed ones are retried by a later call. */
export async function purgeDeletedChannels(
  { pool, secrets, user }: Pick<KeyAccess, 'pool' | 'secrets' | 'user'>,
  community: Community,
  state: ControlState,
  localSecret: Uint8Array | undefined,
): Promise<void> {
  const nameOf = ({ idHex }: Pick<CommunityChannel, 'idHex'>) => `${user.pubkey} ${idHex}`;
  const deleted = deletedCommunityChannels(community, state).filter((channel) => !purged.has(nameOf(channel)));
  if (deleted.length > 0) {
    registerExitReset('deleted channels', () => {
      purged.clear();
      askedMs.clear();
    });
  }
  for (const channel of await findSurelyDeleted(pool, community, deleted)) {
    const name = nameOf(channel);
    if (purged.has(name)) continue;
    purged.add(name);
    try {
      const { uploads } = await purgeDeletedChannel(secrets, community, channel, user.pubkey, localSecret);
      // Errors don't concern the user: no one else can decrypt or find the files any more.
      void deleteBlossomBlobs(user.signer, uploads).catch(() => {});
    } catch {
      purged.delete(name);
    }
  }
  await drainScrubQueue(secrets, accountsHere(user.pubkey), relayOperations(pool), localSecret);
}

/**
 * Purging is irreversible, and the member who deleted a channel may have lost the right to it, according to an entry on
 * a silent relay. So this first reads the relays, but only for channels with stored messages.
 */
async function findSurelyDeleted(
  pool: KeyAccess['pool'],
  community: Community,
  deleted: readonly CommunityChannel[],
): Promise<CommunityChannel[]> {
  const { idHex, relays } = community;
  const stored = await Promise.all(deleted.map((channel) => queryChannelPage(idHex, channel.idHex, { limit: 1 })));
  const owed = deleted.filter((_, index) => stored[index]!.length > 0);
  // Under replaced keys, people who were locked out can delete channels.
  if (owed.length === 0 || !(await isCurrentRoot(pool, community))) return [];
  if (steadyMs() - (askedMs.get(idHex) ?? -Infinity) < RETRY_MS) return [];
  askedMs.set(idHex, steadyMs());
  const sinceMs = await Promise.all(owed.map((channel) => knownDeletedSince(idHex, channel.idHex)));
  const areOld = sinceMs.every((ms) => deviceMs() - ms > DOUBT_MS);
  const read = await foldControlPlaneExhaustive(pool, community, {
    isPatient: true,
    enough: areOld ? 1 : relays.length,
  });
  const surely = owed.filter((channel) => read?.folded.channels.get(channel.idHex)?.deleted);
  return surely.length > 0 && (await wereNewKeysDeleted(pool, community)) ? [] : surely;
}

async function knownDeletedSince(communityId: Community['idHex'], channelId: ChannelId): Promise<number> {
  const name = channelDeletedName(communityId, channelId);
  const known = await readFolded<number>(name);
  if (known !== undefined && known <= deviceMs()) return known;
  await writeFolded(name, deviceMs());
  return deviceMs();
}

export interface ChannelPurge {
  /** Number of rows removed from the device. */
  readonly removed: number;
  /** The account's own files that aren't used in other messages. */
  readonly uploads: readonly string[];
  /** Number of own messages that relays still have to delete. */
  readonly queued: number;
}

async function purgeDeletedChannel(
  secrets: KvStore,
  { idHex, relays }: Community,
  { idHex: channelIdHex, streams }: Pick<CommunityChannel, 'idHex' | 'streams'>,
  me: Pubkey,
  localSecret: Uint8Array | undefined,
): Promise<ChannelPurge> {
  const rows = await queryChannelPage(idHex, channelIdHex, { limit: MAX_ROWS });
  if (rows.length === 0) return { removed: 0, uploads: [], queued: 0 };
  // The accounts on this device share its copy of the channel, so this is the last chance for all of them.
  const accounts = accountsHere(me);
  await dropUnsent(accounts, channelIdHex);
  const own = rows.filter(({ author }) => accounts.includes(author));
  let queued = 0;
  for (const { author, epoch, rumorId } of own) {
    const groups = streams.filter((stream) => stream.epoch === epoch).map(({ group }) => group);
    if (groups.length === 0 || (author === me && !(await hasWrapOwnKey(localSecret, rumorId)))) continue;
    await queueScrub(secrets, { author, rumorId }, { communityIdHex: idHex, relays, groups });
    queued++;
  }
  await forgetRows(rows, idHex, channelIdHex);
  const uploads = await releaseMedia(rows, me);
  const name = `${idHex.slice(0, 8)} #${channelIdHex.slice(0, 8)}`;
  syncLog('purge', `${name} deleted: ${rows.length} row(s) dropped, ${own.length} own`);
  return { removed: rows.length, uploads, queued };
}

const accountsHere = (me: Pubkey): [active: Pubkey, ...others: Pubkey[]] => [
  me,
  ...getLogins().flatMap(({ pubkey }) => (pubkey === me ? [] : pubkey)),
];

/** Queued and unconfirmed messages would otherwise be sent to relays again. */
async function dropUnsent(accounts: readonly Pubkey[], channelId: ChannelId): Promise<void> {
  await outboxReady();
  const entries = accounts.flatMap(outboxEntriesOf);
  for (const entry of entries) if (entry.channelIdHex === channelId) removeOutboxEntry(entry.rumorId);
}

async function forgetRows(
  rows: readonly ChannelRumor[],
  communityId: Community['idHex'],
  channelId: ChannelId,
): Promise<void> {
  const ids = rows.map(({ rumorId }) => rumorId);
  for (const id of ids) {
    forgetOpenedChatRumor(id);
    forgetDecryptedPlaintext(id);
    forgetRenderCacheFor(id);
  }
  await removeStoredRumors(communityId, ids);
  await clearChannelSnapshots(channelId);
  await Promise.all(ids.map((id) => forgetCachedSeals([communityId], id)));
}

/** Resolves to the URLs of the account's files that nothing else uses. */
async function releaseMedia(rows: readonly ChannelRumor[], me: Pubkey): Promise<string[]> {
  const uploads = new Set<string>();
  for (const row of rows) {
    const { hashes, urls } = collectMediaRefs(row.tags, row.content);
    if (urls.size === 0 && hashes.size === 0) continue;
    const sharers = await findMediaSharers(getLocalDb(), toUnsignedEvent(row));
    releaseUnsharedMedia(row.tags, row.content, sharers);
    if (row.author !== me) continue;
    const shared = collectMediaRefs([], '');
    for (const { content, tags } of sharers) collectMediaRefs(tags, content, shared);
    // Only encrypted files are deleted. Others may also be used in profiles, packs and themes, which can't all be
    // checked here.
    for (const url of collectMediaRefs(row.tags.filter(hasFileKey), '').urls) {
      const hash = mediaHashOfUrl(url);
      if (hash && !shared.hashes.has(hash)) uploads.add(url);
    }
  }
  return [...uploads];
}

const hasFileKey = ([name, ...entries]: readonly string[]): boolean =>
  name === 'imeta' && entries.some((entry) => entry.startsWith('decryption-key '));
