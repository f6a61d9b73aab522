// Removes an account's data from a device that other accounts still use.
import { forgetLostLogins } from '#src/accounts/login/lost-logins.ts';
import type { ChannelId, CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { KvEntry } from '#src/core/contracts/store.ts';
import { localKeys, readLocal, writeLocal } from '#src/core/local-storage.ts';
import { COMMUNITY_TENANT_PREFIX, communityStoreTenant } from '#src/core/names/databases.ts';
import {
  CHANNEL_OUTBOX_PREFIX,
  DECRYPTED_PREFIX,
  DISSOLVED_PREFIX,
  DM_OUTBOX_PREFIX,
  DRAFT_PREFIX,
  FORMER_CONTROL_READS,
  foldedKey,
  foldStateKey,
  JUNK_WRAPS_PREFIX,
  LEGACY_DM_OUTBOX_PREFIX,
  OUTBOX_KEY_PREFIX,
  pendingJoinsKey,
  sealKey,
  SEEN_WRAPS_PREFIX,
  SILENT_RELAYS_PREFIX,
  STREAM_KEYS_KEY,
  WIRE_CURSOR_PREFIX,
} from '#src/core/names/kv-prefixes.ts';
import {
  ACCOUNT_EXIT_KEY,
  APP_CONFIG_CLAIMED_BY_KEY,
  APP_CONFIG_STORAGE_KEY,
  LAST_SCREEN_KEY,
  SHOWN_SIZES_KEY,
} from '#src/core/names/storage-keys.ts';
import { preparedTextsKey } from '#src/core/names/text-page-keys.ts';
import { isRecord } from '#src/core/shapes.ts';
import { readFolded } from '#src/core/store/fold-cache.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { isFoldedControlState } from '#src/community/sync/control/fold-control.ts';
import { readDeviceCopy } from '#src/community/sync/list/device-copy.ts';
import { parseCommunityList } from '#src/community/sync/list/parse-list.ts';
import { readSealed } from '#src/community/sync/list/sealed-values.ts';
import type { CommunityListEntry } from '#src/community/sync/list/types.ts';
import type { ChannelOutboxEntry } from '#src/community/sync/outbox/types.ts';
import { emptyOwedOrigins, oweAppOrigins } from '#src/apps/frame/app-origins.ts';

/** The values of these entries name the owner. The keys can contain another account, such as a message's recipient. */
const OWNED_BY_VALUE = [
  CHANNEL_OUTBOX_PREFIX,
  DM_OUTBOX_PREFIX,
  LEGACY_DM_OUTBOX_PREFIX,
  OUTBOX_KEY_PREFIX,
  DRAFT_PREFIX,
  DISSOLVED_PREFIX,
];
/** Caches shared by all accounts. Their entries don't name an owner. */
const SHARED_CACHES = [DECRYPTED_PREFIX, SILENT_RELAYS_PREFIX, STREAM_KEYS_KEY];
/** Marks of what was read from relays. Without them, data that is removed here can be fetched again. */
const READ_MARKS = [SEEN_WRAPS_PREFIX, JUNK_WRAPS_PREFIX, foldedKey(FORMER_CONTROL_READS)];
const PAGE_SIZE = 500;

/** Rejects if something couldn't be removed. `remaining`: the other accounts on this device. */
export async function eraseAccount(pubkey: Pubkey, remaining: readonly Pubkey[]): Promise<void> {
  const accounts: readonly string[] = [pubkey, ...remaining];
  /** A name can contain several accounts, such as both sides of a conversation. The first one is the owner. */
  const ownerOf = (name: string) => idsIn(name).find((id) => accounts.includes(id));
  const isOwn = (name: string) => ownerOf(name) === pubkey;
  const readBefore = await communitiesOf([pubkey]).catch(() => []);
  oweAppOrigins(pubkey);
  emptyOwedOrigins().catch(() => {}); // Nothing waits for it, and the next start tries again.
  eraseLocalStorage(pubkey, isOwn);
  const db = getLocalDb();
  const tenants = await db.tenantIds();
  await Promise.all(tenants.filter(isOwn).map((id) => db.dropTenant(id)));
  await eraseUnsentRows(pubkey);
  await eraseCursors(isOwn);
  await eraseEntries(({ key, value }) => {
    if (beginsWithAny(key, SHARED_CACHES)) return true;
    if (!beginsWithAny(key, OWNED_BY_VALUE) || !isRecord(value)) return isOwn(key);
    return (value.viewer ?? value.author ?? value.owner ?? value.account) === pubkey;
  });

  const unreadable = await findUnreadable(tenants, readBefore, await communitiesOf(remaining));
  if (unreadable.length === 0) return;
  const ids = new Set(
    unreadable.flatMap(({ channels, communityId, isShared }) => [
      ...channels,
      ...(isShared ? [] : [communityId]),
    ]) as string[],
  );
  const isUnreadable = (key: string) => ownerOf(key) === undefined && idsIn(key).some((id) => ids.has(id));
  for (const key of localKeys('').filter(isUnreadable)) writeLocal(key, null);
  // Comes before the messages, so that these never count as read once they are gone.
  await eraseEntries(
    ({ key }) => beginsWithAny(key, READ_MARKS) || (isUnreadable(key) && !beginsWithAny(key, OWNED_BY_VALUE)),
  );
  for (const { channels, communityId, isShared } of unreadable) {
    if (isShared) await eraseChannels(communityId, channels);
    else await db.dropTenant(communityStoreTenant(communityId));
  }
}

const beginsWithAny = (key: string, prefixes: readonly string[]): boolean =>
  prefixes.some((prefix) => key.startsWith(prefix));

const idsIn = (name: string): readonly string[] => name.match(/[0-9a-f]{64}/g) ?? [];

function eraseLocalStorage(pubkey: Pubkey, isOwn: (key: string) => boolean): void {
  const owned = localKeys('').filter(isOwn);
  if (readLocal(APP_CONFIG_CLAIMED_BY_KEY) === pubkey) owned.push(APP_CONFIG_CLAIMED_BY_KEY, APP_CONFIG_STORAGE_KEY);
  forgetLostLogins((login) => login.pubkey === pubkey);
  for (const key of [...owned, ACCOUNT_EXIT_KEY, LAST_SCREEN_KEY, SHOWN_SIZES_KEY]) writeLocal(key, null);
}

async function eraseEntries(isDoomed: (entry: KvEntry) => boolean): Promise<void> {
  const { kv } = getLocalDb();
  for (let start = ''; ;) {
    const page = await kv.list({ start }, { limit: PAGE_SIZE });
    await Promise.all(page.filter(isDoomed).map(({ key }) => kv.delete(key)));
    if (page.length < PAGE_SIZE) return;
    start = `${page.at(-1)!.key}\0`;
  }
}

/** Channels contain their unsent messages, which would look sent to the other accounts. */
async function eraseUnsentRows(pubkey: Pubkey): Promise<void> {
  const db = getLocalDb();
  for (const { value } of await db.kv.list({ prefix: CHANNEL_OUTBOX_PREFIX })) {
    const { communityIdHex, rumorId, state, viewer } = value as ChannelOutboxEntry;
    if (viewer !== pubkey || state === 'verifying') continue;
    await db.tenant(communityStoreTenant(communityIdHex)).remove([{ ids: [rumorId] }]);
  }
}

/** Each entry has the read positions of all accounts on one relay. */
async function eraseCursors(isOwn: (name: string) => boolean): Promise<void> {
  const { kv } = getLocalDb();
  for (const { key, value } of await kv.list({ prefix: WIRE_CURSOR_PREFIX })) {
    if (!isRecord(value)) continue;
    const others = Object.entries(value).filter(([name, secs]) => secs !== undefined && !isOwn(name));
    // If the device is full, this is stored later, once the rest of the data is deleted.
    if (others.length > 0) await kv.set(key, Object.fromEntries(others)).catch(() => {});
    else await kv.delete(key);
  }
}

/** Includes communities that an account has just joined. */
async function communitiesOf(accounts: readonly Pubkey[]): Promise<CommunityListEntry[]> {
  const read = async (pubkey: Pubkey) => {
    const [copy, joins] = await Promise.all([readDeviceCopy(pubkey), readSealed(pendingJoinsKey(pubkey))]);
    return [...(copy?.list.entries ?? []), ...(parseCommunityList({ entries: joins })?.entries ?? [])];
  };
  return (await Promise.all(accounts.map(read))).flat();
}

interface UnreadableChannels {
  readonly communityId: CommunityId;
  /** Whether a remaining account is a member. Otherwise the whole community is unreadable. */
  readonly isShared: boolean;
  readonly channels: readonly ChannelId[];
}

/** Finds stored communities and private channels that none of the remaining accounts can read. */
async function findUnreadable(
  tenants: readonly string[],
  readBefore: readonly CommunityListEntry[],
  readable: readonly CommunityListEntry[],
): Promise<UnreadableChannels[]> {
  const found = tenants
    .filter((id) => id.startsWith(COMMUNITY_TENANT_PREFIX))
    .map(async (tenant): Promise<UnreadableChannels> => {
      const communityId = tenant.slice(COMMUNITY_TENANT_PREFIX.length) as CommunityId;
      const isShared = readable.some(({ community_id: id }) => id === communityId);
      const state = await readFolded<unknown>(foldStateKey(communityId));
      const folded = isFoldedControlState(state) ? state.channels : undefined;
      const held = keyedChannels(readable, communityId);
      const known = new Set([...(folded?.keys() ?? []), ...keyedChannels(readBefore, communityId)] as ChannelId[]);
      const isReadable = (id: ChannelId) => isShared && (held.includes(id) || folded?.get(id)?.isPrivate === false);
      return { communityId, isShared, channels: [...known].filter((id) => !isReadable(id)) };
    });
  return (await Promise.all(found)).filter(({ channels, isShared }) => !isShared || channels.length > 0);
}

const keyedChannels = (entries: readonly CommunityListEntry[], communityId: CommunityId): ChannelId[] =>
  entries
    .filter(({ community_id: id }) => id === communityId)
    .flatMap(({ current }) => current.channels.flatMap(({ id, key }) => (key ? (id as ChannelId) : [])));

async function eraseChannels(communityId: CommunityId, channels: readonly ChannelId[]): Promise<void> {
  const db = getLocalDb();
  const store = db.tenant(communityStoreTenant(communityId));
  const filter = { '#channel': channels };
  const rows = await store.query([filter]);
  if (rows.length === 0) return;
  await store.remove([filter]);
  // Searches use these prepared texts of all channels, and create them again.
  const texts = await db.kv.list({ prefix: preparedTextsKey(communityId) });
  const keys = [...texts.map(({ key }) => key), ...rows.map(({ id }) => sealKey(communityId, id))];
  await Promise.all(keys.map((key) => db.kv.delete(key)));
}
