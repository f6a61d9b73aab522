// Prefixes and keys of the device database's key-value store. "Folded" marks names that are passed to `writeFolded`,
// which adds `FOLDED_PREFIX`.
import type { ChannelId, CommunityId, Pubkey, RelayUrl } from '../contracts/ids.ts';

/** The version to which the stored values have been migrated. */
export const SCHEMA_VERSION_KEY = 'db:version';
/** Differs once the browser has deleted the database. */
export const DATABASE_ID_KEY = 'db:id';
export const LOCAL_SCHEMA_VERSION = 9;
export const FOLDED_PREFIX = 'folded:';
export const foldedKey = (name: string) => `${FOLDED_PREFIX}${name}`;
/** Chunks of ids of events whose signatures were verified. */
export const VERIFIED_IDS_PREFIX = 'verified-ids:';
/** The stream keys derived during the last visit. */
export const STREAM_KEYS_KEY = 't2gkmemo';
export const MINTED_KEYS_PREFIX = foldedKey('rekey-mint:');
/** A key that this device has created for a rotation. */
export const mintedKey = (communityId: CommunityId, scope: string, epoch: bigint, prevCommit: string) =>
  `${MINTED_KEYS_PREFIX}${communityId}:${scope}:${epoch}:${prevCommit}`;
/** Read access to past epochs of channels. */
export const HISTORY_VIEWS_PREFIX = 't2hist:';
/** Secrets and certificates of write-restricted channels. */
export const WRITER_KEYS_PREFIX = 't2writer:';
/** Since when this account may post in a channel whose writer key it lacks. */
export const POSTABLE_SINCE_PREFIX = 't2wpost:';
/** The signed entries of the operator's blocklist that apply. */
export const BLOCKLIST_KV_KEY = 'blocklist:events';
/** Blocked users whose messages were deleted from this device. */
export const PURGED_AUTHORS_KEY = 'blocklist:banned-users';
/** By account, muted users whose media were removed from the caches. */
export const evictedMediaKey = (pubkey: string) => `blocked-media-evicted:${pubkey}`;
/** Texts decrypted by a signer, by a hash of peer, method and payload. */
export const DECRYPTED_PREFIX = 'decrypt:';
/** Signed events that still have to reach a relay, by event id. */
export const OUTBOX_KEY_PREFIX = 'outbox:';
export const outboxKey = (eventId: string) => `${OUTBOX_KEY_PREFIX}${eventId}`;
/** Events that some relay has, but not this one, by account, relay and time. */
export const owedEventsPrefix = (pubkey: string) => `owed:${pubkey} `;
/** When each topic of the background sync last succeeded. */
export const SYNC_FRESH_PREFIX = 'sync-fresh:';
/** By relay, the timestamp of the newest event that the live subscription has received. */
export const WIRE_CURSOR_PREFIX = 'wire-cursor:';
/** By relay, the repositories whose issues, patches and builds it has sent from the beginning. */
export const WIRE_BOOT_PREFIX = 'wire-boot:';
/** By relay and account, since when the streams have to be read that the relay has hidden. */
export const WIRE_HIDDEN_PREFIX = 'wire-hidden:';
/** Since when a community or a server has been off the live subscription. */
export const WIRE_DEFERRED_PREFIX = 'wire-deferred:';
/** By the mini-app's origin, the serial numbers of the updates that it has received. */
export const appSerialsKey = (appId: string) => `app-serials:${appId}`;
/** When each user's profile was last looked up on the relays. */
export const PROFILE_FRESH_PREFIX = 'profile-fresh:';

/** The secret from which the keys of an account's synced settings are derived. Sealed. */
export const settingsRootKey = (pubkey: string) => `nip78root:${pubkey}`;
/** Former such secrets. Sealed. */
export const formerSettingsRootsKey = (pubkey: string) => `nip78root-prev:${pubkey}`;

/** The relays that the site named when the account's data was last copied to them. */
export const siteRelaysKey = (pubkey: string) => `site-relays:${pubkey}`;
/** The relays that have missed a change of the account's lists or settings. */
export const MISSED_RELAYS_PREFIX = 'missed-relays:';

/** Channel messages that no relay is known to hold yet, by rumor id. */
export const CHANNEL_OUTBOX_PREFIX = 't2out:';
export const CHANNEL_SEALS_PREFIX = 't2seal:';
/** The signed seal of a rumor, for rumors that are forwarded together with it. */
export const sealKey = (communityId: CommunityId, rumorId: string) =>
  `${CHANNEL_SEALS_PREFIX}${communityId}:${rumorId}`;
export const CONTROL_MARKS_PREFIX = 't2snap:';
/** Marks the control rumors that were read from one control address. */
export const controlMarksPrefix = (communityId: string) => `${CONTROL_MARKS_PREFIX}${communityId}:`;
/** Older builds kept one list per guestbook address. */
export const FORMER_GUESTBOOK_MARKS_PREFIX = 't2gbpk:';
/** Marks the guestbook addresses from which a rumor was read. */
export const guestbookMarksPrefix = (communityId: string) => `t2gbaddr:${communityId}:`;
/** When each author was first seen in a channel. */
export const firstSeenKey = (communityId: CommunityId, channelId: ChannelId) => `t2fs:${communityId}:${channelId}`;
/** Signatures of parked wraps by event id, because the event store keeps no signatures. */
export const parkedSignatureKey = (eventId: string) => `t2parksig:${eventId}`;
/** By community id, when each author was first seen. */
export const SIGHTINGS_PREFIX = 't2seen:';
/** Chunks of ids of stream wraps that have been opened and stored. */
export const SEEN_WRAPS_PREFIX = 'plane-seen-wraps:';
/** Older builds kept the same ids as one folded value. */
export const FORMER_SEEN_WRAPS = 'plane-seen-wraps';
/** Chunks of ids of wraps that can't be opened. */
export const JUNK_WRAPS_PREFIX = 'plane-junk-wraps:';
export const FORMER_JUNK_WRAPS = 'plane-junk-wraps';

/** The scope of one reading: a community's control entries or guestbook, on one relay and under one root. */
export const planeScopeName = (plane: string, communityId: CommunityId, rootName: string, relay: RelayUrl) =>
  `${plane}:${communityId}@${rootName}|${relay}`;
/** Folded: up to when all control entries of such a scope have been received. */
export const controlReadName = (scope: string) => `control-read:${scope}`;
/** Older builds kept this as one value for all scopes. */
export const FORMER_CONTROL_READS = 'plane-complete-floors';
/** Folded: how far a guestbook has been read in such a scope. */
export const planeReadName = (scope: string) => `plane-read:${scope}`;
/** Folded: the names of the former roots whose guestbooks have been read. */
export const formerGuestbooksKey = (communityId: string) => `former-guestbooks:${communityId}`;
/** Folded: the last `ControlState` of a community. */
export const FOLD_STATE_PREFIX = 'tavrine2-fold:';
export const foldStateKey = (communityId: string) => `${FOLD_STATE_PREFIX}${communityId}`;
/** Folded: when a community was dissolved, in milliseconds. */
export const dissolvedAtName = (communityId: string) => `tavrine2-dissolved:${communityId}`;
/** Communities dissolved by an account, with the signed marker that says so, by community id. */
export const DISSOLVED_PREFIX = 't2dissolved:';
/** By community id, the hints that the last fold has stored for the next one. */
export const CONTROL_HINTS_PREFIX = 't2stored:';
/** What is still to be published of a community's switch to ranked roles, by account and community. */
export const RANKED_SWITCH_PREFIX = 't2activate:';
/** The keys that own the wraps of this account's messages, by rumor id. Sealed. */
export const wrapOwnerKey = (rumorId: string) => `t2wrapown:${rumorId}`;
/** Messages that the spam screening has caught, by community and channel. */
export const QUARANTINE_PREFIX = 't2quar:';
/** By relay, how often it had an event that it had acknowledged, and how often the event was missing. */
export const RELAY_ACKS_PREFIX = 't2relayack:';

/** Bans that are in progress or still require new keys, by account and community. */
export const READ_CUTS_PREFIX = 'read-cut-pending:';
/** Key changes of private channels that are in progress, by account, community and channel. */
export const CHANNEL_REKEYS_PREFIX = 't2rekey:';
/** Progress of this account in founding a community's new root, by account and community. */
export const REFOUNDINGS_PREFIX = 't2refound:';
/** The wraps that are sent to found that root, by the root's commitment and rumor id. */
export const foundingWrapsPrefix = (communityId: string) => `t2founding:${communityId}:`;
export const SETTLE_JOURNALS = 't2settle:';
/** Folded: an account's changes of a community's roles after which the keys have not been updated yet. */
export const settleJournalName = (communityId: string, pubkey: string) => `${SETTLE_JOURNALS}${communityId}:${pubkey}`;
export const SETTLE_MARKS_PREFIX = 't2owed:';
/** One mark for each of these changes. */
export const settleMarksPrefix = (communityId: string, pubkey: string) =>
  `${SETTLE_MARKS_PREFIX}${communityId}:${pubkey}:`;
/** Older builds kept both for all accounts together. */
export const formerSettleJournal = (communityId: string) => `${SETTLE_JOURNALS}${communityId}`;
export const formerSettleMarks = (communityId: string) => `${SETTLE_MARKS_PREFIX}${communityId}:`;
export const SCRUBS_PREFIX = 't2scrubs:';
/** An account's messages in deleted channels whose wraps are still on relays, by rumor id. Sealed: contains secrets. */
export const scrubPrefix = (author: Pubkey) => `${SCRUBS_PREFIX}${author}:`;
/** Older builds kept them for all accounts together. */
export const FORMER_SCRUB_PREFIX = 't2scrub:';
/**
 * Folded: when this device learned of a channel's deletion, if it has messages of that channel; by community and
 * channel.
 */
export const channelDeletedName = (communityId: CommunityId, channelId: ChannelId) =>
  `channel-deleted:${communityId}:${channelId}`;
/** Rumors that have disappeared from relays and are being restored, by stream and rumor id. */
export const RESTORE_NOTES_PREFIX = 't2restore:';
/** Folded: when the last check for something to restore has ended, in milliseconds of the device clock. */
export const restoreCheckName = (check: string) => `restore-check:${check}`;
/** Folded: how far an account's messages in a community have been checked for missing ones. */
export const restorePositionName = (pubkey: Pubkey, communityId: CommunityId) =>
  `restore-position:${pubkey}:${communityId}`;
/** The wraps of this account's messages and entries that another app has sent, by rumor id. */
export const STANDING_WRAPS_PREFIX = 't2stands:';
/** Since when a relay has been silent while others answered, in milliseconds of device time, by its URL. */
export const SILENT_RELAYS_PREFIX = 't2silent:';
/** An announcement of new keys with its signature. `place` is its address followed by its rumor id. */
export const announcementKey = (communityId: CommunityId, place: string) => `t2announced:${communityId}:${place}`;
/** When delayed messages were sent, in Unix seconds, by rumor id. */
export const LATE_SENDS_PREFIX = 't2late:';
/** Folded: marks that an account's messages under a losing root were sent again. `lost` is that root's commitment. */
export const resentRootName = (pubkey: Pubkey, communityId: CommunityId, epoch: bigint, lost: string) =>
  `resent-root:${pubkey}:${communityId}:${epoch}:${lost}`;
/** Folded: the members who were sent a key that this device has created. */
export const mintedKeyReadersName = (communityId: CommunityId, scope: string, epoch: bigint, prevCommit: string) =>
  `rekey-sent:${communityId}:${scope}:${epoch}:${prevCommit}`;
/**
 * Scopes for `scopeCursorName`: how far the announcements of new keys, or keys given to single members, have been read.
 */
export const rootRekeyScope = (communityId: CommunityId, formerRootName: string, relay: RelayUrl) =>
  `rekey:${communityId}:${formerRootName}|${relay}`;
export const channelRekeyScope = (communityId: CommunityId, channels: string, relay: string) =>
  `chrekey:${communityId}:${channels}|${relay}`;
export const channelAccessScope = (communityId: CommunityId, channelId: ChannelId, rootName: string, relay: RelayUrl) =>
  `chaccess:${communityId}:${channelId}@${rootName}|${relay}`;

/** Folded: by scope name, where an interrupted reading continues. */
export const rekeyPassName = (scope: string) => `rekey-pass:${scope}`;
/** Folded: how far a channel's history has been read. Other scopes use it too. */
export const scopeCursorName = (scope: string) => `tavrine2-cursor:${scope}`;
/** Folded: the last rows of each channel, by viewer and channel. */
export const TIMELINE_SNAPSHOT_PREFIX = 't2-timeline-snap:';
export const timelineSnapshotName = (viewer: Pubkey, channelId: ChannelId) =>
  `${TIMELINE_SNAPSHOT_PREFIX}${viewer}:${channelId}`;
/** Folded: the snapshots in the order in which they were written. */
export const TIMELINE_SNAPSHOT_ORDER = 't2-timeline-recent';

/** This device's copy of an account's community list. Sealed, because it contains keys. */
export const communityListCacheKey = (pubkey: string) => foldedKey(`tavrine2-list:${pubkey}`);
/** Folded: whether this device's list has reached the relays at least once. */
export const communityListSeededName = (pubkey: string) => `tavrine2-list-seeded:${pubkey}`;
/** Folded: the state of the list on the relays when it last needed no more work. */
export const communityListSettledName = (pubkey: string) => `tavrine2-list-settled:${pubkey}`;
/** Folded: whether the list of earlier builds has been imported. */
export const retiredListRescuedName = (pubkey: string) => `tavrine2-retired-list-rescued:${pubkey}`;
/** Joined communities that are missing in the published list. Sealed, because the entries contain keys. */
export const pendingJoinsKey = (pubkey: string) => foldedKey(`tavrine2-pending-joins:${pubkey}`);
/** The newest event of each opened invite link, by the link's signer. Its content stays encrypted. */
export const bundleHeadKey = (linkSigner: string) => `t2bundlehead:${linkSigner}`;
/** The invite links created by an account, with the secrets to revoke them. Sealed. */
export const creatorInviteListCacheKey = (pubkey: string) => foldedKey(`tavrine2-invite-list:${pubkey}`);
/** The attempts at forbidden changes that a moderator has already seen, by account and community. */
export const CONTROL_WATCHDOG_PREFIX = 'cp-watchdog:';
/** Folded: up to when an account's relays have been checked for invites. */
export const invitesCursorName = (pubkey: string) => `tavrine2-invites-cursor:${pubkey}`;
/** Folded: how far each relay has been read since then. */
export const invitesProgressName = (pubkey: string) => `tavrine2-invites-progress:${pubkey}`;
/** Joins that are missing in the guestbook, by account and community. */
export const GUESTBOOK_JOIN_PREFIX = 't2gbjoin:';

/** Folded: the users that an account blocks, as known to this device. */
export const muteListCopyName = (pubkey: string) => `mute-pubkeys:${pubkey}`;
/** Folded: whom the user has blocked or unblocked on this device, while an account's published list doesn't say so. */
export const localBlocksName = (pubkey: string) => `local-blocks:${pubkey}`;
export const MADE_CHANGES = 'list-change:';
/** Folded: a change of a list, by event kind, that was made while one of the list's relays was silent. */
export const madeChangeName = (pubkey: string, kind: number) => `${MADE_CHANGES}${pubkey}:${kind}`;
/** Folded: an account's signed follow list while it is too long for the available relays. */
export const longFollowListName = (pubkey: string) => `long-follows:${pubkey}`;
/** Folded: the last readable edition of an account's group list. */
export const groupListCacheKey = (pubkey: string) => `nip29-grouplist:${pubkey}`;

/** When private messages arrived, if their own timestamp differs; by rumor id. */
export const dmArrivalPrefix = (pubkey: string) => `dm17at:${pubkey}:`;
/** The first rows of the conversation list, by account. */
export const DM_LIST_SNAPSHOT_PREFIX = 'dm-list-snap:';
/** The last rows of recently opened chats, which are private messages and groups. */
export const CHAT_SNAPSHOT_PREFIX = 'chat-snap:';
/** The applications that an account has sent from this device. */
export const SENT_APPLICATIONS_PREFIX = 'apply-sent:';
/** Private messages that haven't reached all recipients yet, by rumor id. */
export const DM_OUTBOX_PREFIX = 'dm17out:';
/** Private messages that were sent while it wasn't certain where their reader receives them, by account and event. */
export const AWAITED_INBOXES_PREFIX = 'dm17await:';
/** Unsent NIP-04 messages. */
export const LEGACY_DM_OUTBOX_PREFIX = 'dm04out:';
/** Folded: how far each relay has been read for an account's private messages. */
export const dmCursorName = (pubkey: string) => `dm17-cursor:${pubkey}`;
/** Chunks of ids of wraps that need not be opened again. */
export const dmOpenedWrapsPrefix = (pubkey: string) => `dm17-opened:${pubkey}:`;
/** Older builds kept the same ids as one folded value. */
export const formerDmOpenedWraps = (pubkey: string) => `dm17-seen:${pubkey}`;
/** An account's private conversations, merged from all its devices; by account. */
export const DM_INDEX_PREFIX = 'dm-conversations-merged:';

/** The channels of a community that this account has previewed without joining. */
export const controlPeekKey = (communityId: string) => `discover:control-peek:${communityId}`;

/** Unsent text, by composer. */
export const DRAFT_PREFIX = 'draft:';
/** Relays' descriptions of themselves (NIP-11), by relay address. */
export const RELAY_INFO_PREFIX = 'relay-info:';
/** By account, the GIFs added to and removed from its favourites. */
export const FAVORITE_GIFS_PREFIX = 'favorite-gifs-merged:';
/** Verified amounts of on-chain zaps, by transaction, payer and recipient. */
export const ONCHAIN_ZAPS_PREFIX = 'onchain-zaps:';
/** The conversations in which an account has written lately. */
export const SHARE_SENT_PREFIX = 'share-sent:';
/** Copies of uploaded files that media servers still lack. */
export const OWED_COPIES_PREFIX = 'owed-copies:';
/** Relay groups that an account has begun to create. */
export const NEW_GROUPS_PREFIX = 'new-groups:';
/** Channels that an account is moving into a category. */
export const CHANNEL_MOVES_PREFIX = 'channel-moves:';
/** What Discover shows before any relay has answered. */
export const DISCOVER_DIRECTORY_KEY = 'discover:seed:directory';
/** The members of the lists of one or several curators. */
export const discoverCuratedKey = (curators: string) => `discover:seed:pack:${curators}`;
/** The accounts followed by those that this account follows. */
export const discoverNetworkKey = (pubkey: string) => `discover:network:${pubkey}`;
