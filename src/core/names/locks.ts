// Names of locks shared by all tabs.

export const OUTBOX_LOCK = 'ostrel:outbox';
/** Held while a relay gets the events that it lacks. */
export const owedEventsLock = (relay: string) => `ostrel:owed:${relay}`;
/** Held while an event is being sent to relays. */
export const deliveryLock = (eventId: string) => `ostrel:deliver:${eventId}`;
/** Held while the device's copy of an account's community list is read and written. */
export const communityListLock = (pubkey: string) => `ostrel:community-list:${pubkey}`;
/** Held while an account's published community list is read, changed and sent. */
export const communityListChangeLock = (pubkey: string) => `ostrel:community-list-change:${pubkey}`;
/** Held while the joins missing in an account's list are read and written. */
export const pendingJoinsLock = (pubkey: string) => `ostrel:pending-joins:${pubkey}`;
/** Held while the device's copy of an account's invite links is read and written. */
export const inviteListLock = (pubkey: string) => `ostrel:invite-list:${pubkey}`;
/** Always take these three in this order; `community/sync/rekey/key-locks.ts` explains them. */
export const communityBanLock = (communityId: string) => `ostrel:community-ban:${communityId}`;
export const communityRootLock = (communityId: string) => `ostrel:community-root:${communityId}`;
export const channelKeysLock = (communityId: string) => `ostrel:channel-keys:${communityId}`;
/** Held while a community's ban list is read, changed and sent. */
export const banListLock = (communityId: string) => `ostrel:ban-list:${communityId}`;
/** Held by the tab that resends events that have disappeared from relays, with a pause before each. */
export const RESTORED_WRAP_LOCK = 'ostrel:restored-wrap';
/** Held by the tab that checks what an account has written in a community. */
export const restoringLock = (communityId: string) => `ostrel:restoring:${communityId}`;
/** Held while a community's new key is looked up or created. */
export const mintedKeyLock = (name: string) => `ostrel:minted-key:${name}`;
/** Held while an account's settings secret is looked up or created. */
export const settingsRootLock = (pubkey: string) => `ostrel:settings-root:${pubkey}`;
/** Held while a synced document is read, changed and sent. */
export const settingsDocLock = (pubkey: string, name: string) => `ostrel:settings-doc:${pubkey}:${name}`;
/** Held while a tab merges synced documents into the device's settings. */
export const settingsMergeLock = (pubkey: string) => `ostrel:settings-merge:${pubkey}`;
/** Held while the device's list of an account's favourite GIFs is read and written. */
export const favoriteGifsLock = (pubkey: string) => `ostrel:favorite-gifs:${pubkey}`;
/** Held while one of an account's lists, named by its event kind, is read and written. */
export const accountListLock = (pubkey: string, kind: number) => `ostrel:account-list:${pubkey}:${kind}`;
/** Held while the users whom an account blocks only on this device are read and written. */
export const localBlocksLock = (pubkey: string) => `ostrel:local-blocks:${pubkey}`;
/** Held by the tab that logs out until it has restarted: no other tab may sign in while the device is being wiped. */
export const WIPE_LOCK = 'ostrel:wipe';
/** Held while the data of logged-out accounts is removed. */
export const LEFT_ACCOUNTS_LOCK = 'ostrel:left-accounts';
/** Held by every page that runs this build, for as long as it is open. */
export const runningBuildLock = (buildId: string) => `ostrel:running-build:${buildId}`;
/** Held while a tab reads or creates the push keys. */
export const PUSH_IDENTITY_LOCK = 'ostrel:push-identity';
/** Held by a tab that keeps drafts, for as long as it is open. */
export const draftTabLock = (tab: string) => `ostrel:draft-tab:${tab}`;
/** Held by the tab that sends an account's private messages again to readers whose relays have been found. */
export const awaitedInboxesLock = (pubkey: string) => `ostrel:awaited-inboxes:${pubkey}`;
/** Held by the tab that shows or updates a notification. */
export const NOTIFICATION_LOCK = 'ostrel:notification';
/** Held by the tab that plays the sound for a message. */
export const notificationSoundLock = (eventId: string) => `ostrel:notification-sound:${eventId}`;
/** Held by the tab that rings for a call. */
export const callRingLock = (callId: string) => `ostrel:call-ring:${callId}`;
/** Held while an account's payment records are read and written. */
export const paymentNotesLock = (pubkey: string) => `ostrel:payment-notes:${pubkey}`;
/** Held by the tab that spends an account's coins. */
export const coinsLock = (pubkey: string) => `ostrel:coins:${pubkey}`;
/** Held by the tab that asks media servers for the copies that they lack. */
export const owedCopiesLock = (pubkey: string) => `ostrel:owed-copies:${pubkey}`;
/** Held by the tab that makes a payment or checks its result. */
export const paymentLock = (id: string) => `ostrel:payment:${id}`;
/** Held by the tab that is recording or exporting the recording. */
export const recordingLock = (id: string) => `ostrel:recording:${id}`;
