// Prefixes of the device database's key-value store, one builder a purpose.

/** Up to which build's form all these values have been brought. */
export const SCHEMA_VERSION_KEY = 'db:version';
export const LOCAL_SCHEMA_VERSION = 9;
export const FOLDED_PREFIX = 'folded:';
export const foldedKey = (name: string) => `${FOLDED_PREFIX}${name}`;
/** Chunks of the ids of events whose signatures have been checked. */
export const VERIFIED_IDS_PREFIX = 'verified-ids:';
/** The derived stream keys of the last visit. */
export const STREAM_KEYS_KEY = 't2gkmemo';
/** A key that this device has minted for a rotation. */
export const mintedKey = (communityId: string, scope: string, epoch: bigint, prevCommit: string) =>
  foldedKey(`rekey-mint:${communityId}:${scope}:${epoch}:${prevCommit}`);
/** Read access to past epochs of channels. */
export const HISTORY_VIEWS_PREFIX = 't2hist:';
/** Secrets and certificates of write-restricted channels. */
export const WRITER_KEYS_PREFIX = 't2writer:';
/** Since when this account could post in a channel whose writer key it lacks. */
export const POSTABLE_SINCE_PREFIX = 't2wpost:';
/** The signed entries of the operator's blocklist that are in force. */
export const BLOCKLIST_KV_KEY = 'blocklist:events';
/** Blocked people whose words have left this device. */
export const PURGED_AUTHORS_KEY = 'blocklist:banned-users';
/** Muted people whose media have left the caches, by account. */
export const evictedMediaKey = (pubkey: string) => `blocked-media-evicted:${pubkey}`;
/** Texts that a signer has decrypted, by the hash of who, how and what. */
export const DECRYPTED_PREFIX = 'decrypt:';
/** Signed events that still have to reach a relay, by event id. */
export const OUTBOX_KEY_PREFIX = 'outbox:';
export const outboxKey = (eventId: string) => `${OUTBOX_KEY_PREFIX}${eventId}`;
/** When each topic of the background sync last succeeded. */
export const SYNC_FRESH_PREFIX = 'sync-fresh:';
/** The date of the newest event that the live subscription has of each relay. */
export const WIRE_CURSOR_PREFIX = 'wire-cursor:';
/** Which threads and builds of repositories each relay has sent from their beginning. */
export const WIRE_BOOT_PREFIX = 'wire-boot:';
/** Since when a community or a server is off the live subscription. */
export const WIRE_DEFERRED_PREFIX = 'wire-deferred:';
/** By the app's origin: the serials of the updates that a mini-app has received. */
export const appSerialsKey = (appId: string) => `app-serials:${appId}`;
/** When each person's profile was last looked up: everyone of whom this device has asked. */
export const PROFILE_FRESH_PREFIX = 'profile-fresh:';

/** The secret from which the keys of an account's synced settings are derived. It is sealed. */
export const settingsRootKey = (pubkey: string) => `nip78root:${pubkey}`;
/** Those that it has replaced; sealed too. */
export const formerSettingsRootsKey = (pubkey: string) => `nip78root-prev:${pubkey}`;

/** The relays that the site named when an account's setup was last brought to them. */
export const siteRelaysKey = (pubkey: string) => `site-relays:${pubkey}`;

/** Messages of channels that no relay is known to hold yet, by rumor id. */
export const CHANNEL_OUTBOX_PREFIX = 't2out:';
export const CHANNEL_SEALS_PREFIX = 't2seal:';
/** The signed seal of a rumor, for those that have to be passed on with it. */
export const sealKey = (communityId: string, rumorId: string) => `${CHANNEL_SEALS_PREFIX}${communityId}:${rumorId}`;
export const CONTROL_MARKS_PREFIX = 't2snap:';
/** Marks the control rumors that were read from one control address. */
export const controlMarksPrefix = (communityId: string) => `${CONTROL_MARKS_PREFIX}${communityId}:`;
/** Older builds kept one list for each guestbook address. */
export const FORMER_GUESTBOOK_MARKS_PREFIX = 't2gbpk:';
/** Marks from which guestbook addresses a rumor was read. */
export const guestbookMarksPrefix = (communityId: string) => `t2gbaddr:${communityId}:`;
/** When each author was first seen in a channel. */
export const firstSeenKey = (communityId: string, channelId: string) => `t2fs:${communityId}:${channelId}`;
/** The event store keeps no signatures; those of parked wraps stand here, by event id. */
export const parkedSignatureKey = (eventId: string) => `t2parksig:${eventId}`;
/** Since when the authors of a community are known, by community id. */
export const SIGHTINGS_PREFIX = 't2seen:';
/** Chunks of the ids of stream wraps that have been opened and stored. */
export const SEEN_WRAPS_PREFIX = 'plane-seen-wraps:';
/** Older builds kept the same ids as one folded value. */
export const FORMER_SEEN_WRAPS = 'plane-seen-wraps';
/** The same for wraps that can't be opened. */
export const JUNK_WRAPS_PREFIX = 'plane-junk-wraps:';
export const FORMER_JUNK_WRAPS = 'plane-junk-wraps';

/** Folded: up to when each relay has sent the control entries of each community. */
export const PLANE_FLOORS = 'plane-complete-floors';
/** What is read of a community's control entries or guestbook on one relay, under one root. */
export const planeScopeName = (plane: string, communityId: string, rootName: string, relay: string) =>
  `${plane}:${communityId}@${rootName}|${relay}`;
/** Folded: how far such a guestbook has been read. */
export const planeReadName = (scope: string) => `plane-read:${scope}`;
/** Folded: the names of the former roots whose guestbooks have been read. */
export const formerGuestbooksKey = (communityId: string) => `former-guestbooks:${communityId}`;
/** Folded: the last `ControlState` of a community. */
export const FOLD_STATE_PREFIX = 'tavrine2-fold:';
export const foldStateKey = (communityId: string) => `${FOLD_STATE_PREFIX}${communityId}`;
/** Folded: when a community was dissolved, in milliseconds. */
export const dissolvedAtName = (communityId: string) => `tavrine2-dissolved:${communityId}`;
/** Communities that an account has dissolved, with the signed marker that says so, by community id. */
export const DISSOLVED_PREFIX = 't2dissolved:';
/** What a fold left for the next one, by community id. */
export const CONTROL_HINTS_PREFIX = 't2stored:';
/** What is left to publish of a community's move to ranked roles, by account and community. */
export const RANKED_SWITCH_PREFIX = 't2activate:';
/** The keys that own the wraps of this account's messages, by rumor id. They are sealed. */
export const wrapOwnerKey = (rumorId: string) => `t2wrapown:${rumorId}`;
/** Messages that were taken for spam once, by community and channel. */
export const QUARANTINE_PREFIX = 't2quar:';
/** How often a relay had, and how often it lacked, what it said it had taken; by relay. */
export const RELAY_ACKS_PREFIX = 't2relayack:';

/** Bans that are under way or still owe new keys, by account and community. */
export const READ_CUTS_PREFIX = 'read-cut-pending:';
/** New keys for private channels that are under way, by account, community and channel. */
export const CHANNEL_REKEYS_PREFIX = 't2rekey:';
/** How far this account has come with a new root for a community, by account and community. */
export const REFOUNDINGS_PREFIX = 't2refound:';
/** What it sends to found that root, by the root's commitment and rumor id. */
export const foundingWrapsPrefix = (communityId: string) => `t2founding:${communityId}:`;
/** Folded: changes of a community's roles that its keys have not followed yet. */
export const settleJournalName = (communityId: string) => `t2settle:${communityId}`;
/** One mark for each of these changes. */
export const settleMarksPrefix = (communityId: string) => `t2owed:${communityId}:`;
/** Messages of deleted channels whose wraps the relays still hold, by rumor id. They name secrets, so they are sealed. */
export const SCRUB_PREFIX = 't2scrub:';
/** Folded: since when this device knows that a channel was deleted of which it has messages, by community and channel. */
export const channelDeletedName = (communityId: string, channelId: string) =>
  `channel-deleted:${communityId}:${channelId}`;
/** What has disappeared from relays and is restored, by its stream and rumor id. */
export const RESTORE_NOTES_PREFIX = 't2restore:';
/** Folded: how far an account has looked for its messages in a community. */
export const restorePositionName = (pubkey: string, communityId: string) => `restore-position:${pubkey}:${communityId}`;
/** The wraps of own messages and entries that another program has sent, by rumor id. */
export const STANDING_WRAPS_PREFIX = 't2stands:';
/** An announcement of new keys with its signature. `place` is its address with its rumor id. */
export const announcementKey = (communityId: string, place: string) => `t2announced:${communityId}:${place}`;
/** When messages have left that had to wait for it, in unix seconds, by rumor id. */
export const LATE_SENDS_PREFIX = 't2late:';
/** Folded: an account's messages were sent again that stood under a root which lost. `lost` is its commitment. */
export const resentRootName = (pubkey: string, communityId: string, epoch: bigint, lost: string) =>
  `resent-root:${pubkey}:${communityId}:${epoch}:${lost}`;
/** Folded: who has been sent a key that this device has minted. */
export const mintedKeyReadersName = (communityId: string, scope: string, epoch: bigint, prevCommit: string) =>
  `rekey-sent:${communityId}:${scope}:${epoch}:${prevCommit}`;
/** Scopes of `scopeCursorName`: how far it has been read which keys were announced, or handed to single members. */
export const rootRekeyScope = (communityId: string, formerRootName: string, relay: string) =>
  `rekey:${communityId}:${formerRootName}|${relay}`;
export const channelRekeyScope = (communityId: string, channels: string, relay: string) =>
  `chrekey:${communityId}:${channels}|${relay}`;
export const channelAccessScope = (communityId: string, channelId: string, rootName: string, relay: string) =>
  `chaccess:${communityId}:${channelId}@${rootName}|${relay}`;

/** Folded: from where such a reading goes on that was cut short, by the name of its scope. */
export const rekeyPassName = (scope: string) => `rekey-pass:${scope}`;
/** Folded: how far a channel's history has been read. Other scopes of the same kind use it too. */
export const scopeCursorName = (scope: string) => `tavrine2-cursor:${scope}`;
/** Folded: the last rows of each channel, by viewer and channel. */
export const TIMELINE_SNAPSHOT_PREFIX = 't2-timeline-snap:';
export const timelineSnapshotName = (viewer: string, channelId: string) =>
  `${TIMELINE_SNAPSHOT_PREFIX}${viewer}:${channelId}`;
/** Folded: the snapshots in the order in which they were written. */
export const TIMELINE_SNAPSHOT_ORDER = 't2-timeline-recent';

/** The device's copy of an account's community list. It holds keys, so it is sealed. */
export const communityListCacheKey = (pubkey: string) => foldedKey(`tavrine2-list:${pubkey}`);
/** Folded: whether this device's list has reached the relays once. */
export const communityListSeededName = (pubkey: string) => `tavrine2-list-seeded:${pubkey}`;
/** Folded: as what the relays held the list when nothing was left to do for it. */
export const communityListSettledName = (pubkey: string) => `tavrine2-list-settled:${pubkey}`;
/** Folded: whether the list of earlier builds has been taken over. */
export const retiredListRescuedName = (pubkey: string) => `tavrine2-retired-list-rescued:${pubkey}`;
/** Joins that are not in the published list yet. They hold keys, so they are sealed. */
export const pendingJoinsKey = (pubkey: string) => foldedKey(`tavrine2-pending-joins:${pubkey}`);
/** The newest event of each invite link that was opened, by the link's signer. Its content stays encrypted. */
export const bundleHeadKey = (linkSigner: string) => `t2bundlehead:${linkSigner}`;
/** The invite links that an account has made, with the secrets to revoke them. It is sealed. */
export const creatorInviteListCacheKey = (pubkey: string) => foldedKey(`tavrine2-invite-list:${pubkey}`);
/** What a moderator has seen of those who try what they may not do, by account and community. */
export const CONTROL_WATCHDOG_PREFIX = 'cp-watchdog:';
/** Folded: up to when an account's relays have been asked for invites to it. */
export const invitesCursorName = (pubkey: string) => `tavrine2-invites-cursor:${pubkey}`;
/** Joins that no guestbook has yet, by account and community. */
export const GUESTBOOK_JOIN_PREFIX = 't2gbjoin:';

/** Folded: whom an account blocks, as this device knows it. */
export const muteListCopyName = (pubkey: string) => `mute-pubkeys:${pubkey}`;
/** Folded: what was changed in a list, named by its event kind, while one of its relays was silent. */
export const madeChangeName = (pubkey: string, kind: number) => `list-change:${pubkey}:${kind}`;
/** Folded: the last readable edition of an account's group list. */
export const groupListCacheKey = (pubkey: string) => `nip29-grouplist:${pubkey}`;

/** When private messages came, for those that say something else; by rumor id. */
export const dmArrivalPrefix = (pubkey: string) => `dm17at:${pubkey}:`;
/** Private messages that have not reached everybody yet, by rumor id. */
export const DM_OUTBOX_PREFIX = 'dm17out:';
/** Old-style messages that have not been sent yet. */
export const LEGACY_DM_OUTBOX_PREFIX = 'dm04out:';
/** Folded: how far each relay has been read for an account's private messages. */
export const dmCursorName = (pubkey: string) => `dm17-cursor:${pubkey}`;
/** Chunks of the ids of wraps that need not be opened again. */
export const dmOpenedWrapsPrefix = (pubkey: string) => `dm17-opened:${pubkey}:`;
/** Older builds kept the same ids as one folded value. */
export const formerDmOpenedWraps = (pubkey: string) => `dm17-seen:${pubkey}`;
/** The private conversations that the devices of an account know together, by account. */
export const DM_INDEX_PREFIX = 'dm-conversations-merged:';

/** The channels of communities that this account has only looked at. */
export const controlPeekKey = (communityId: string) => `discover:control-peek:${communityId}`;

/** What was written but not sent, by composer. */
export const DRAFT_PREFIX = 'draft:';
/** What relays say about themselves, by their address. */
export const RELAY_INFO_PREFIX = 'relay-info:';
/** What each account has marked and unmarked among GIFs. */
export const FAVORITE_GIFS_PREFIX = 'favorite-gifs-merged:';
/** What on-chain zaps have paid, by transaction, payer and recipient. */
export const ONCHAIN_ZAPS_PREFIX = 'onchain-zaps:';
/** Into which conversations an account has written lately. */
export const SHARE_SENT_PREFIX = 'share-sent:';
/** What Discover shows before any relay has answered. */
export const DISCOVER_DIRECTORY_KEY = 'discover:seed:directory';
/** Whom a curator's list names, or several together. */
export const discoverCuratedKey = (curators: string) => `discover:seed:pack:${curators}`;
/** Whom those follow whom an account follows. */
export const discoverNetworkKey = (pubkey: string) => `discover:network:${pubkey}`;
