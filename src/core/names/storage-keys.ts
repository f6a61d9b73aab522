// Keys of local and per-tab storage.

/** The stored logins, the active one first. "[]" means signed out. */
export const LOGIN_KEY = 'ostrel:login';
/** A login or a list that this device can't open is set aside here. */
export const LOCKED_LOGIN_KEY = `${LOGIN_KEY}-locked`;
/** Older builds of the phone app kept the logins under this key of the secure storage. */
export const FORMER_LOGIN_KEY = 'sarvik:login';
/** Written and read back to learn whether the phone's secure storage works at all. */
export const SECURE_STORAGE_PROBE_KEY = 'ostrel:storage-probe';
/** Tells other tabs which account is being left, and for whom. */
export const ACCOUNT_EXIT_KEY = 'ostrel:account-exit-epoch:v1';
/** Whether a remote signer may be asked to decrypt many messages at once. */
export const DECRYPT_CONSENT_KEY = 'ostrel:decrypt-consent';
/** These four are scoped by account. */
export const PAYMENTS_KEY = 'ostrel:payments';
export const NWC_CONNECTIONS_KEY = 'ostrel:nwc-connections';
export const NWC_ACTIVE_KEY = 'ostrel:nwc-active';
export const ESPLORA_APIS_KEY = 'ostrel:esplora-apis';

/** The account's own copy of a key; the key itself when no account is given. */
export const accountScopedKey = (key: string, pubkey?: string | null): string => (pubkey ? `${key}:${pubkey}` : key);

/** Scoped by account: until when each room has been read. */
export const READ_STATE_KEY = 'ostrel:read-state';

/** The commands of bots that an account has run last. */
export const botRecentsKey = (pubkey = ''): string => `ostrel-bot-recents:${pubkey}`;

export const ACTIVE_PUBKEY_KEY = 'ostrel:active-pubkey';
/** How the page looked when it was left. */
export const LAST_SCREEN_KEY = 'ostrel:last-screen';
/** Scoped by account. The bare key belongs to the signed-out device. */
export const APP_CONFIG_STORAGE_KEY = 'ostrel:app-config';
export const APP_CONFIG_CLAIMED_BY_KEY = 'ostrel:app-config:claimed-by';
/** Scoped by account. */
export const PUSH_PREFS_KEY = 'ostrel:push-prefs';
/** Whether this device notifies while the program is open. */
export const FOREGROUND_INTENT_KEY = 'ostrel:foreground-notif-intent';
/** Which sound this device plays for new messages, and how loud. */
export const NOTIFICATION_SOUND_KEY = 'ostrel:notification-sound';
/** Whether this device wants to be woken for notifications. */
export const PUSH_INTENT_KEY = 'ostrel:push-intent';
/** Sealed: the keys by which the push service knows this browser, or this phone. */
export const PUSH_IDENTITY_KEY = 'ostrel:nostr-push2-identity:v1';
export const PUSH_CLIENT_KEY = 'ostrel:nostr-push2-client:v1';
/** What was last registered for push, and for whom. */
export const PUSH_LAST_SET_KEY = 'ostrel:push-last-set:v1';
/** Whether the service of the Android app is wanted. */
export const NATIVE_INTENT_KEY = 'ostrel:native-notif-intent';
/** "1" once the person was asked on this device, like the two below. */
export const NATIVE_PROMPT_SHOWN_KEY = 'ostrel:notif-prompt-shown';
export const BATTERY_PROMPT_SHOWN_KEY = 'ostrel:battery-exemption-nudged-at';
export const PUSH_PROMPT_SHOWN_KEY = 'ostrel:webpush-prompt-shown';
export const TERMS_ACCEPTED_KEY = 'ostrel:terms-accepted';
/** Scoped by account. */
export const SIGNUP_PROFILE_PENDING_KEY = 'ostrel:signup-profile-pending';
/** The name and the picture that a new account has chosen, until it has finished its profile. */
export const signupProfileDraftKey = (pubkey: string) => `ostrel:signup-profile-draft:${pubkey}`;
/** Scoped by account: its key was made here and has not been saved anywhere else. */
export const KEY_BACKUP_PENDING_KEY = 'ostrel:key-backup-pending';

export const VOICE_DEVICE_KEYS = {
  audioinput: 'ostrel:voice:micDeviceId',
  audiooutput: 'ostrel:voice:speakerDeviceId',
  videoinput: 'ostrel:voice:cameraDeviceId',
} as const;
export const VOICE_PROCESSING_KEY = 'ostrel:voice:processing';
export const USER_VOLUMES_KEY = 'ostrel:voice:userVolumes';
export const SCREEN_SHARE_VOLUMES_KEY = 'ostrel:voice:screenShareVolumes';
export const SCREEN_SHARE_QUALITY_KEY = 'ostrel:voice:screenShareQuality';
export const PREFERRED_VOICE_SERVER_KEY = 'ostrel:voice:preferredServer';
export const RECORDING_SETTINGS_KEY = 'ostrel:voice:recording';
/** Set for as long as the person lets nobody record their voice. */
export const NO_RECORD_KEY = 'ostrel:voice:noRecord';
export const PUSH_TO_TALK_KEY = 'ostrel:push-to-talk';
export const CALL_STAGE_HEIGHT_KEY = 'ostrel:call-stage:docked-height';
/** Where the small window of a call stands, beside the lists of a wide window and on narrow ones. */
export const FLOATING_CALL_KEYS = {
  desktop: { position: 'ostrel:floating-call:pos', width: 'ostrel:floating-call:width' },
  mobile: { position: 'ostrel:mobile-call-preview:pos', width: 'ostrel:mobile-call-preview:width' },
} as const;

/** The size of the interface's text in percent. */
export const FONT_SCALE_KEY = 'ostrel:font-scale';
/** Relays that take logins without a word. */
export const SILENT_RELAYS_KEY = 'ostrel:silent-relays';
/** The address for web push that the push service still has to forget. */
export const WEB_PUSH_RETIREMENT_KEY = 'ostrel:web-push-retirement:v1';

/** Switches for developers, set by hand in the console: "1" or "true" writes the traces of synchronisation. */
export const DEBUG_SYNC_KEY = 'debugSync';
/** As above, for every request to a relay. */
export const DEBUG_NOSTR_KEY = 'debugNostr';

/** The master switch of reduced effects: "1" is on. */
export const REDUCE_EFFECTS_KEY = 'ostrel:reduce-effects';
/** "0" leaves the part out. */
export const REDUCE_EFFECT_PART_KEYS = {
  motion: 'ostrel:reduce-motion',
  media: 'ostrel:still-media',
  blur: 'ostrel:reduce-blur',
  flair: 'ostrel:hide-flair',
} as const;

/** In the phone's secure storage: the key that seals the other secrets of the device. */
export const VAULT_PHONE_KEY = 'ostrel:vault-key';
/** Relays that could not be reached, with the end of their pause. */
export const RELAY_COOLDOWNS_KEY = 'ostrel:relay-cooldowns';

/** What the media cache holds: hash to size and last use. */
export const MEDIA_CACHE_INDEX_KEY = 'ostrel:media-cache-index';

/** A logout has begun to wipe this device. It stays until a page on which nothing else runs has finished that. */
export const OWED_WIPE_KEY = 'ostrel:owed-wipe';
/** Accounts that have logged out while others stay, and whose data is still to be removed. */
export const LEFT_ACCOUNTS_KEY = 'ostrel:left-accounts';
/** The origins of the mini-apps that an account has run on this device, and those that are still to be emptied after a logout. */
export const APP_ORIGINS_PREFIX = 'ostrel:app-origins:';
export const OWED_APP_ORIGINS_KEY = 'ostrel:owed-app-origins';
/** Names of databases that are still to be deleted after a logout. */
export const OWED_DELETIONS_KEY = 'ostrel:owed-deletions';

/** In the tab's own storage: the invite that somebody has accepted before having an account. */
export const ACCEPTED_INVITE_KEY = 'ostrel:accepted-invite';
/** In the tab's own storage, while its page is loaded again: the name under which it keeps drafts. */
export const DRAFT_TAB_KEY = 'ostrel:draft-tab';
/** In the tab's own storage: the page is being loaded again, since parts of its build are gone. */
export const CHUNK_RELOADED_KEY = 'ostrel:chunk-reloaded';
/** Which build that was. */
export const CHUNK_RELOADED_BUILD_KEY = 'ostrel:chunk-reloaded-build';

/** The custom emoji that an account can use, as they were last put together. */
export const customEmojisKey = (pubkey: string) => `ostrel:custom-emojis:${pubkey}`;
/** "1" once all private messages of a protocol ("nip17" or "nip04") have been fetched to this device. */
export const dmSyncedKey = (protocol: string, pubkey: string) => `ostrel:dm-synced:${protocol}:${pubkey}`;
/** Until when old-style messages have been fetched from these relays. */
export const dmPullFloorKey = (pubkey: string, relays: string) => `ostrel:dm-pull-floor:nip04:${pubkey}:${relays}`;
/** Set when an account does not want to be told that other programs can't reach it. */
export const dmInboxNoticeKey = (pubkey: string) => `ostrel:dm-inbox-notice-dismissed:${pubkey}`;
/** The first lines of the list of conversations, by account. */
export const DM_LIST_SNAPSHOT_PREFIX = 'ostrel:dmlist:v1:';
export const dmListSnapshotKey = (pubkey: string) => `${DM_LIST_SNAPSHOT_PREFIX}${pubkey}`;
/** The last rows of a chat that was looked at. */
export const chatSnapshotStorageKey = (chat: string) => `ostrel:snap:v1:${chat}`;
/** Which chats have such rows, the one written longest ago first. */
export const CHAT_SNAPSHOT_INDEX_KEY = 'ostrel:snap:index';
/** Messages that a person has removed from this device. */
export const removedMessagesKey = (pubkey: string) => `ostrel:removed-messages:${pubkey}`;
/** Messages that a person has hidden from their own view. */
export const hiddenMessagesKey = (pubkey: string) => `ostrel:hidden-messages:${pubkey}`;
/** Who was there when the page went, for the next one in the same tab. */
export const PRESENCE_KEPT_KEY = 'ostrel:presence';
/** What somebody looks at on the page about the community's life. */
export const PULSE_KEYS = {
  period: 'ostrel:pulse:period',
  metric: 'ostrel:pulse:metric',
  compare: 'ostrel:pulse:compare',
} as const;
/** Which sections of member lists are folded. */
export const MEMBER_SECTIONS_COLLAPSED_KEY = 'ostrel:memberSectionsCollapsed';
/** Whether the community's channel column is folded to its icons: "true" or "false", for the whole device. */
export const SIDEBAR_COLLAPSED_KEY = 'ostrel:sidebar-collapsed';
/** By community id, until when this device sends nothing there: it sent too much at once. */
export const SEND_LIMIT_KEY = 'tavrine2:send-limit';
/** "1" once this device knows the account's notification settings. */
export const notificationSettingsReadyKey = (pubkey: string) => `ostrel:notification-settings-ready:v1:${pubkey}`;
/** The last editions of a synced document that this device has taken in. */
export const settingsEditionsKey = (name: string, pubkey: string) => `ostrel:settings-editions:${name}:${pubkey}`;
/** When somebody chose relays for search or messages here, or which edition of that list holds. */
export const relayChoiceKey = (kind: number, pubkey: string) => `ostrel:relay-choice:${kind}:${pubkey}`;
/** Ids of the forum channels that this device shows as a chat. */
export const FORUM_AS_CHAT_KEY = 'ostrel:tavrine-forum-as-chat';
/** The order in which this device shows posts. */
export const FORUM_SORT_KEY = 'ostrel:tavrine-forum-sort';
/** Which reactions a person uses most. */
export const frequentReactionsKey = (pubkey: string) => `ostrel:frequent-reactions:${pubkey}`;
/** GIFs that were marked on this device while nobody was signed in, or by older builds. */
export const DEVICE_GIFS_KEY = 'ostrel:favorite-gifs';
/** By it one of the GIF services tells devices apart. */
export const KLIPY_CUSTOMER_KEY = 'ostrel:klipy-customer-id';

/** The owner of a community with old keys wants to hear no more of newer ones. */
export const legacyControlDismissedKey = (communityId: string) => `ostrel:legacy-control-dismissed:${communityId}`;
/** The applications that an account has sent from this device. */
export const sentApplicationsKey = (pubkey: string): string => `ostrel:apply-sent:${pubkey}`;
/** Somebody who is new in a community was asked there what they are interested in. */
export const newcomerAskedKey = (pubkey: string, communityId: string): string =>
  `ostrel:onboarding:${pubkey}:${communityId}`;
/** The first message of a dialog, from when it was sent until the dialog names it. */
export const dialogAnchorKey = (communityId: string, pubkey: string, dialogId: string): string =>
  `ostrel:dialog-pending-anchor:${communityId}:${pubkey}:${dialogId}`;
/** Which dialogs are folded, or not coloured, in the channels that hold their messages. */
export const DIALOG_BANDS_KEY = 'ostrel:dialog-bands';
/** Of a tab: the direct calls that it has placed. */
export const OWN_DM_CALLS_KEY = 'ostrel:dm-call-own-ids';
/** The version of the program that ran here last. */
export const APP_VERSION_KEY = 'ostrel:app-version';
/** In the tab's own storage: the phone has been asked for the link that started the program. */
export const LAUNCH_LINK_TAKEN_KEY = 'ostrel:launch-link-taken';
/** A secret of this device, by which it names the origins of mini-apps. */
export const SANDBOX_SEED_KEY = 'ostrel:sandbox-seed';
/** In which conversations an account has agreed that the others see what it does in mini-apps. */
export const appChatsKey = (pubkey: string): string => `ostrel:app-chats:${pubkey}`;
