// Keys of local storage and session storage.
import type { CommunityId, Pubkey } from '../contracts/ids.ts';

/** The stored logins, the active one first. "[]" means signed out. */
export const LOGIN_KEY = 'ostrel:login';
/** Logins and lists that this device can't decrypt are moved here. */
export const LOCKED_LOGIN_KEY = `${LOGIN_KEY}-locked`;
/** Older builds of the phone app kept the logins under this key in secure storage. */
export const FORMER_LOGIN_KEY = 'sarvik:login';
/** Written and read back to test whether the phone's secure storage works. */
export const SECURE_STORAGE_PROBE_KEY = 'ostrel:storage-probe';
/** Tells other tabs which account is being left, and which one comes next. */
export const ACCOUNT_EXIT_KEY = 'ostrel:account-exit-epoch:v1';
/** Whether a remote signer may be asked to decrypt many messages in a row. */
export const DECRYPT_CONSENT_KEY = 'ostrel:decrypt-consent';
/** These four are scoped by account. */
export const PAYMENTS_KEY = 'ostrel:payments';
export const NWC_CONNECTIONS_KEY = 'ostrel:nwc-connections';
export const NWC_ACTIVE_KEY = 'ostrel:nwc-active';
export const ESPLORA_APIS_KEY = 'ostrel:esplora-apis';

/** The key for one account; the key itself when no account is given. */
export const accountScopedKey = (key: string, pubkey?: string | null): string => (pubkey ? `${key}:${pubkey}` : key);

/** Scoped by account: up to when each room has been read. */
export const READ_STATE_KEY = 'ostrel:read-state';

/** The bot commands that an account used last. */
export const botRecentsKey = (pubkey = ''): string => `ostrel-bot-recents:${pubkey}`;

export const ACTIVE_PUBKEY_KEY = 'ostrel:active-pubkey';
/** A snapshot of the page from when it was left, shown at the next start until the app has loaded. */
export const LAST_SCREEN_KEY = 'ostrel:last-screen';
/** The sizes of images and cards that were shown, by a hash of their URL. */
export const SHOWN_SIZES_KEY = 'ostrel:shown-sizes';
/** Scoped by account. The key alone holds the settings made while signed out. */
export const APP_CONFIG_STORAGE_KEY = 'ostrel:app-config';
export const APP_CONFIG_CLAIMED_BY_KEY = 'ostrel:app-config:claimed-by';
/** Scoped by account. */
export const PUSH_PREFS_KEY = 'ostrel:push-prefs';
/** Whether this device shows notifications while the app is open. */
export const FOREGROUND_INTENT_KEY = 'ostrel:foreground-notif-intent';
/** Which sound this device plays for new messages, and how loud. */
export const NOTIFICATION_SOUND_KEY = 'ostrel:notification-sound';
/** When a tab last played it. */
export const SOUND_PLAYED_KEY = 'ostrel:sound-played';
/** Whether the user wants push notifications on this device. */
export const PUSH_INTENT_KEY = 'ostrel:push-intent';
/** Sealed: the keys that identify this browser, or this phone, to the push service. */
export const PUSH_IDENTITY_KEY = 'ostrel:nostr-push2-identity:v1';
export const PUSH_CLIENT_KEY = 'ostrel:nostr-push2-client:v1';
/** The last push registration, and its account. */
export const PUSH_LAST_SET_KEY = 'ostrel:push-last-set:v1';
/** The addresses chosen for a push registration that has no room for all. */
export const PUSH_CHOICE_KEY = 'ostrel:push-choice:v1';
/** Whether the Android app's background service is wanted. */
export const NATIVE_INTENT_KEY = 'ostrel:native-notif-intent';
/** "1" once the user was asked on this device. The same goes for the next two keys. */
export const NATIVE_PROMPT_SHOWN_KEY = 'ostrel:notif-prompt-shown';
export const BATTERY_PROMPT_SHOWN_KEY = 'ostrel:battery-exemption-nudged-at';
export const PUSH_PROMPT_SHOWN_KEY = 'ostrel:webpush-prompt-shown';
export const TERMS_ACCEPTED_KEY = 'ostrel:terms-accepted';
/** Scoped by account. */
export const SIGNUP_PROFILE_PENDING_KEY = 'ostrel:signup-profile-pending';
/** The name and picture chosen for a new account, until its profile is finished. */
export const signupProfileDraftKey = (pubkey: string) => `ostrel:signup-profile-draft:${pubkey}`;
/** Scoped by account: its key was created here and hasn't been saved elsewhere. */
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
/** Set while the user doesn't allow others to record their voice. */
export const NO_RECORD_KEY = 'ostrel:voice:noRecord';
export const PUSH_TO_TALK_KEY = 'ostrel:push-to-talk';
export const CALL_STAGE_HEIGHT_KEY = 'ostrel:call-stage:docked-height';
/** Position and size of the floating call window, in wide and in narrow layouts. */
export const FLOATING_CALL_KEYS = {
  desktop: { position: 'ostrel:floating-call:pos', width: 'ostrel:floating-call:width' },
  mobile: { position: 'ostrel:mobile-call-preview:pos', width: 'ostrel:mobile-call-preview:width' },
} as const;

/** The text size of the interface in percent. */
export const FONT_SCALE_KEY = 'ostrel:font-scale';
/** What relays have done before, for example about logins. */
export const RELAY_HABITS_KEY = 'ostrel:relay-habits';
/** The web push endpoint that the push service still has to delete. */
export const WEB_PUSH_RETIREMENT_KEY = 'ostrel:web-push-retirement:v1';

/** Switches for developers, set in the console: "1" or "true" logs the synchronisation. */
export const DEBUG_SYNC_KEY = 'debugSync';
/** The same for every request to a relay. */
export const DEBUG_NOSTR_KEY = 'debugNostr';

/** The main switch for reduced effects: "1" is on. */
export const REDUCE_EFFECTS_KEY = 'ostrel:reduce-effects';
/** "0" excludes this part from the reduction. */
export const REDUCE_EFFECT_PART_KEYS = {
  motion: 'ostrel:reduce-motion',
  media: 'ostrel:still-media',
  blur: 'ostrel:reduce-blur',
  flair: 'ostrel:hide-flair',
} as const;

/** In the phone's secure storage: the key that seals the device's other secrets. */
export const VAULT_PHONE_KEY = 'ostrel:vault-key';
/** Unreachable relays, with the end of their pause. */
export const RELAY_COOLDOWNS_KEY = 'ostrel:relay-cooldowns';

/** The index of the media cache: hash to size and last use. */
export const MEDIA_CACHE_INDEX_KEY = 'ostrel:media-cache-index';

/**
 * Set when a logout begins to wipe this device. A page on which nothing else runs removes it when the wipe is complete.
 */
export const OWED_WIPE_KEY = 'ostrel:owed-wipe';
/** Accounts that have logged out while others stay, and whose data must still be removed. */
export const LEFT_ACCOUNTS_KEY = 'ostrel:left-accounts';
/** By account, the origins of the mini-apps that it has run on this device. */
export const APP_ORIGINS_PREFIX = 'ostrel:app-origins:';
/** Origins of mini-apps whose storage must still be cleared after a logout. */
export const OWED_APP_ORIGINS_KEY = 'ostrel:owed-app-origins';
/** Databases that must still be deleted after a logout. */
export const OWED_DELETIONS_KEY = 'ostrel:owed-deletions';
/** The id of the device database that the last page used. */
export const LAST_DATABASE_KEY = 'ostrel:last-database';

/** In session storage: an invite accepted before signing in. */
export const ACCEPTED_INVITE_KEY = 'ostrel:accepted-invite';
/** In session storage, while the page reloads: the name under which this tab keeps drafts. */
export const DRAFT_TAB_KEY = 'ostrel:draft-tab';
/** In session storage: set while the page reloads because files of its build are gone. */
export const CHUNK_RELOADED_KEY = 'ostrel:chunk-reloaded';
/** The build whose files were gone. */
export const CHUNK_RELOADED_BUILD_KEY = 'ostrel:chunk-reloaded-build';

/** The custom emoji available to an account, as last assembled. */
export const customEmojisKey = (pubkey: string) => `ostrel:custom-emojis:${pubkey}`;
/** "1" once all private messages of a protocol ("nip17" or "nip04") were fetched to this device. */
export const dmSyncedKey = (protocol: string, pubkey: string) => `ostrel:dm-synced:${protocol}:${pubkey}`;
/** Up to when NIP-04 messages have been fetched from these relays. */
export const dmPullFloorKey = (pubkey: string, relays: string) => `ostrel:dm-pull-floor:nip04:${pubkey}:${relays}`;
/** Set when an account has dismissed the notice that other apps can't reach it. */
export const dmInboxNoticeKey = (pubkey: string) => `ostrel:dm-inbox-notice-dismissed:${pubkey}`;
/** Older builds stored rows of private messages here. */
export const FORMER_SNAPSHOT_PREFIXES = ['ostrel:dmlist:', 'ostrel:snap:'];
/** Messages that the user has removed from this device. */
export const removedMessagesKey = (pubkey: string) => `ostrel:removed-messages:${pubkey}`;
/** Messages that the user has hidden for themselves. */
export const hiddenMessagesKey = (pubkey: string) => `ostrel:hidden-messages:${pubkey}`;
/** In session storage, scoped by account: who was present when the page was closed, for the next page in this tab. */
export const PRESENCE_KEPT_KEY = 'ostrel:presence';
/** What the user has selected on the community's activity page. */
export const PULSE_KEYS = {
  period: 'ostrel:pulse:period',
  metric: 'ostrel:pulse:metric',
  compare: 'ostrel:pulse:compare',
} as const;
/** The collapsed sections of member lists. */
export const MEMBER_SECTIONS_COLLAPSED_KEY = 'ostrel:memberSectionsCollapsed';
/** Whether the community's channel column is collapsed to icons: "true" or "false", for the whole device. */
export const SIDEBAR_COLLAPSED_KEY = 'ostrel:sidebar-collapsed';
/** By community id, until when this device sends nothing there because it has sent too much. */
export const SEND_LIMIT_KEY = 'tavrine2:send-limit';
/** "1" once this device has loaded the account's notification settings. */
export const notificationSettingsReadyKey = (pubkey: string) => `ostrel:notification-settings-ready:v1:${pubkey}`;
/** The last editions of a synced document that this device has merged. */
export const settingsEditionsKey = (name: string, pubkey: string) => `ostrel:settings-editions:${name}:${pubkey}`;
/** When search or message relays were chosen on this device, or which edition of that list applies. */
export const relayChoiceKey = (kind: number, pubkey: string) => `ostrel:relay-choice:${kind}:${pubkey}`;
/** Forum channels that this device shows as a chat. */
export const FORUM_AS_CHAT_KEY = 'ostrel:tavrine-forum-as-chat';
/** The sort order of forum posts on this device. */
export const FORUM_SORT_KEY = 'ostrel:tavrine-forum-sort';
/** The reactions that a user sends most often. */
export const frequentReactionsKey = (pubkey: string) => `ostrel:frequent-reactions:${pubkey}`;
/** GIFs marked as favourites on this device while signed out, or by older builds. */
export const DEVICE_GIFS_KEY = 'ostrel:favorite-gifs';
/** Identifies this device to one of the GIF services. */
export const KLIPY_CUSTOMER_KEY = 'ostrel:klipy-customer-id';

/** Set when the owner of a community with old keys has dismissed the notice about newer ones. */
export const legacyControlDismissedKey = (communityId: string) => `ostrel:legacy-control-dismissed:${communityId}`;
/** By account. Older builds stored sent applications here. */
export const FORMER_SENT_APPLICATIONS_PREFIX = 'ostrel:apply-sent:';
/** Set once a new member of a community was asked about their interests. */
export const newcomerAskedKey = (pubkey: Pubkey, communityId: string): string =>
  `ostrel:onboarding:${pubkey}:${communityId}`;
/** The first message of a dialog, from when it was sent until the dialog refers to it. */
export const dialogAnchorKey = (communityId: CommunityId, pubkey: Pubkey, dialogId: string): string =>
  `ostrel:dialog-pending-anchor:${communityId}:${pubkey}:${dialogId}`;
/** The dialogs that are collapsed, or not highlighted, in the channels with their messages. */
export const DIALOG_BANDS_KEY = 'ostrel:dialog-bands';
/** In session storage, scoped by account: the direct calls started by this tab. */
export const OWN_DM_CALLS_KEY = 'ostrel:dm-call-own-ids';
/** The app version that ran here last. */
export const APP_VERSION_KEY = 'ostrel:app-version';
/** In session storage: set once the phone's launch link was read. */
export const LAUNCH_LINK_TAKEN_KEY = 'ostrel:launch-link-taken';
/** This device's secret from which the origins of mini-apps are derived. */
export const SANDBOX_SEED_KEY = 'ostrel:sandbox-seed';
/** The conversations in which an account allows the others to see its actions in mini-apps. */
export const appChatsKey = (pubkey: string): string => `ostrel:app-chats:${pubkey}`;
