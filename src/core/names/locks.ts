// Names of the locks that all tabs share.

export const OUTBOX_LOCK = 'ostrel:outbox';
/** Held while an event is on its way to relays. */
export const deliveryLock = (eventId: string) => `ostrel:deliver:${eventId}`;
/** Held while the device's copy of an account's community list is read and written. */
export const communityListLock = (pubkey: string) => `ostrel:community-list:${pubkey}`;
/** Held while an account's published community list is read, changed and sent. */
export const communityListChangeLock = (pubkey: string) => `ostrel:community-list-change:${pubkey}`;
/** Held while the joins that an account's list lacks are read and written. */
export const pendingJoinsLock = (pubkey: string) => `ostrel:pending-joins:${pubkey}`;
/** Held while the device's copy of the invite links that an account has made is read and written. */
export const inviteListLock = (pubkey: string) => `ostrel:invite-list:${pubkey}`;
/** These three are taken in this order; `community/sync/rekey/key-locks.ts` tells more. */
export const communityBanLock = (communityId: string) => `ostrel:community-ban:${communityId}`;
export const communityRootLock = (communityId: string) => `ostrel:community-root:${communityId}`;
export const channelKeysLock = (communityId: string) => `ostrel:channel-keys:${communityId}`;
/** Held while a community's ban list is read, changed and sent. */
export const banListLock = (communityId: string) => `ostrel:ban-list:${communityId}`;
/** Held by the tab that sends something again which has disappeared from relays, with a pause before each. */
export const RESTORED_WRAP_LOCK = 'ostrel:restored-wrap';
/** Held by the tab that looks after what an account has written in a community. */
export const restoringLock = (communityId: string) => `ostrel:restoring:${communityId}`;
/** Held while a new key of a community is looked for and made. */
export const mintedKeyLock = (name: string) => `ostrel:minted-key:${name}`;
/** Held while an account's settings root is looked for and made. */
export const settingsRootLock = (pubkey: string) => `ostrel:settings-root:${pubkey}`;
/** Held while a synced document is read, changed and sent. */
export const settingsDocLock = (pubkey: string, name: string) => `ostrel:settings-doc:${pubkey}:${name}`;
/** Held while the device's list of an account's favourite GIFs is read and written. */
export const favoriteGifsLock = (pubkey: string) => `ostrel:favorite-gifs:${pubkey}`;
/** Held while one of an account's lists, named by its event kind, is read and written. */
export const accountListLock = (pubkey: string, kind: number) => `ostrel:account-list:${pubkey}:${kind}`;
/** Held by the tab that logs out until it starts again: no other may sign anybody in while the device is wiped. */
export const WIPE_LOCK = 'ostrel:wipe';
/** Held while the data of accounts that have logged out is removed. */
export const LEFT_ACCOUNTS_LOCK = 'ostrel:left-accounts';
/** Held by every page that runs this build, for as long as it is open. */
export const runningBuildLock = (buildId: string) => `ostrel:running-build:${buildId}`;
/** One tab at a time reads or makes the keys for push. */
export const PUSH_IDENTITY_LOCK = 'ostrel:push-identity';
/** Held by a tab that keeps drafts, for as long as it is open. */
export const draftTabLock = (tab: string) => `ostrel:draft-tab:${tab}`;
/** Held by the tab that rings for a message. */
export const notificationSoundLock = (eventId: string) => `ostrel:notification-sound:${eventId}`;
/** Held while an account's notes of payments are read and written. */
export const paymentNotesLock = (pubkey: string) => `ostrel:payment-notes:${pubkey}`;
/** Held by the tab that spends coins of an account. */
export const coinsLock = (pubkey: string) => `ostrel:coins:${pubkey}`;
/** Held by the tab that makes a payment or asks what has become of it. */
export const paymentLock = (id: string) => `ostrel:payment:${id}`;
/** Held by the tab that makes a recording or hands it over. */
export const recordingLock = (id: string) => `ostrel:recording:${id}`;
