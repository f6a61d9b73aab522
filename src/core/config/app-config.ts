// The settings of one account. They are stored on the device, and some are synced to the account's other devices.
import { getPreferredVoiceServer } from '../voice/preferred-server.ts';
import {
  DEFAULT_APP_RELAYS,
  DEFAULT_BROADCAST_RELAYS,
  DEFAULT_COMMUNITY_RELAYS,
  DEFAULT_SEARCH_RELAYS,
} from './relays.ts';

export const THEME_MODES = ['light', 'dark', 'system', 'custom'] as const;
export const DM_PROTOCOLS = ['auto', 'nip17', 'nip04'] as const;
export const NOTIF_LEVELS = ['all', 'mentions', 'nothing'] as const;
export const DM_REQUEST_PUSHES = ['off', 'generic', 'full'] as const;
export const MEDIA_AUTOLOADS = ['always', 'trusted', 'never'] as const;
export const REPLY_GESTURE_MODES = ['off', 'swipe', 'doubleTap', 'both'] as const;
export const SPAM_SENSITIVITIES = ['relaxed', 'standard', 'strict'] as const;
export const CURRENCY_DISPLAYS = ['usd', 'sats'] as const;
export const PAYMENT_TYPES = [
  'bitcoin',
  'lightning',
  'monero',
  'ethereum',
  'nano',
  'cashme',
  'venmo',
  'revolut',
] as const;

export type NotifLevel = (typeof NOTIF_LEVELS)[number];
export type PaymentType = (typeof PAYMENT_TYPES)[number];

export interface AppConfig {
  readonly theme: (typeof THEME_MODES)[number];
  readonly customTheme?: CustomTheme;
  /** Order and folders of the navigation rail. */
  readonly railLayout: readonly RailItem[];
  readonly railOpenFolders: readonly string[];
  /** By community id, the ids of its collapsed channel categories. */
  readonly collapsedChannelCategories: Readonly<Record<string, readonly string[]>>;
  readonly memberListVisible?: boolean;
  /** Widths in CSS pixels. */
  readonly channelListWidth?: number;
  readonly memberListWidth?: number;
  readonly threadPanelWidth?: number;

  readonly appRelays: readonly string[];
  /** Receive a copy of what the account publishes about itself. */
  readonly broadcastRelays: readonly string[];
  /** Suggested for new communities. */
  readonly communityRelays: readonly string[];
  readonly searchRelays: readonly string[];
  readonly preferredVoiceServer: string;
  readonly automaticSettingsSync: boolean;
  readonly useAppRelays: boolean;
  readonly useUserRelays: boolean;
  /** The account's published lists, as this device last adopted them. */
  readonly relayMetadata: RelayMetadata;
  readonly dmRelays: readonly string[];
  readonly blossomServerMetadata: BlossomServerMetadata;

  /** The channel opened last, by community or server key. */
  readonly lastChannelByServer: Readonly<Record<string, string>>;
  /** Room keys with the level "nothing". Older builds only know these two lists. */
  readonly mutedCommunities: readonly string[];
  readonly mutedChannels: readonly string[];
  readonly notifLevels: Readonly<Record<string, NotifLevel>>;
  readonly pushPrefs: PushPrefs;

  /** By conversation key. */
  readonly dmProtocol: Readonly<Record<string, (typeof DM_PROTOCOLS)[number]>>;
  readonly dmTypingIndicators: boolean;
  readonly dmsDisabled: boolean;
  readonly pinnedDms: readonly string[];
  readonly topicSubscriptions: readonly string[];
  readonly definitions: readonly string[];
  readonly definitionsAutoAttach: boolean;
  readonly closedDms: Readonly<Record<string, ClosedDmMark>>;
  /** Public keys whose message requests were accepted. */
  readonly acceptedDms: readonly string[];
  /** Conversations started by this account. */
  readonly startedDms: readonly string[];
  readonly showDmRequests: boolean;
  readonly showDmPreviews: boolean;

  readonly mutedWords: readonly string[];
  readonly showRecentRailDms: boolean;
  readonly discoverCuration: string;
  readonly discoverUnfiltered: boolean;
  readonly stripTrackingParams: boolean;
  readonly mediaProxies: readonly string[];
  readonly communityMediaAutoload: (typeof MEDIA_AUTOLOADS)[number];
  readonly communityMediaKnownHostsOnly: boolean;
  readonly trustedMediaHosts: readonly string[];
  readonly sendOnEnter?: SendOnEnterPrefs;
  readonly messageHoverActions: boolean;
  readonly replyGestures: (typeof REPLY_GESTURE_MODES)[number];
  readonly foldSimilarMessages: boolean;
  readonly spamSensitivity: (typeof SPAM_SENSITIVITIES)[number];
  readonly spamExemptBridged: boolean;
  readonly absoluteTimestamps: boolean;
  readonly showDiscover: boolean;
  readonly currencyDisplay: (typeof CURRENCY_DISPLAYS)[number];
  readonly defaultZapMethod: PaymentType;
  readonly zapsEnabled: boolean;
  readonly accountStandingSeen: boolean;
  /** Proof-of-work target in leading zero bits (NIP-13). Overrides the deployment's. */
  readonly powDifficulty?: number;
  readonly meshIncognito: boolean;
  readonly meshEnabled: boolean;
  readonly androidBackLeavesApp: boolean;
}

export interface RelayMetadata {
  readonly relays: readonly { readonly url: string; readonly read: boolean; readonly write: boolean }[];
  /** `created_at` of the list's event. */
  readonly updatedAt: number;
  readonly eventId?: string;
  /** The list's author. */
  readonly pubkey?: string;
}

export interface BlossomServerMetadata {
  readonly servers: readonly string[];
  readonly updatedAt: number;
  readonly eventId?: string;
}

export interface PushPrefs {
  readonly mentions: boolean;
  readonly reactions: boolean;
  readonly replies: boolean;
  readonly directMessages: boolean;
  readonly allGroupMessages: boolean;
  readonly dmRequests: (typeof DM_REQUEST_PUSHES)[number];
}

export type RailItem =
  | { readonly type: 'item'; readonly key: string }
  | { readonly type: 'folder'; readonly id: string; readonly name: string; readonly keys: readonly string[] };

/** Closed up to this message; a newer one reopens the conversation. */
export interface ClosedDmMark {
  readonly eventId?: string;
  readonly createdAt: number;
}

export interface SendOnEnterPrefs {
  readonly touch?: boolean;
  readonly desktop?: boolean;
}

/** HSL triplets such as "222 18% 9%". */
export interface ThemeColors {
  readonly background: string;
  readonly text: string;
  readonly primary: string;
}

export interface ThemeFont {
  readonly family: string;
  readonly url?: string;
}

export interface ThemeBackground {
  readonly url: string;
  readonly mode?: 'cover' | 'tile';
  readonly mimeType?: string;
  readonly dimensions?: string;
  readonly blurhash?: string;
}

/** The published theme that a custom theme is based on. */
export interface ThemeSource {
  readonly pubkey: string;
  readonly identifier?: string;
}

export interface CustomTheme {
  readonly title?: string;
  readonly colors: ThemeColors;
  readonly font?: ThemeFont;
  readonly titleFont?: ThemeFont;
  readonly background?: ThemeBackground;
  readonly source?: ThemeSource;
}

export const DEFAULT_PUSH_PREFS: PushPrefs = {
  mentions: true,
  reactions: true,
  replies: true,
  directMessages: true,
  allGroupMessages: true,
  dmRequests: 'generic',
};

export const DEFAULT_APP_CONFIG: AppConfig = {
  theme: 'dark',
  railLayout: [],
  railOpenFolders: [],
  collapsedChannelCategories: {},
  appRelays: DEFAULT_APP_RELAYS,
  broadcastRelays: DEFAULT_BROADCAST_RELAYS,
  communityRelays: DEFAULT_COMMUNITY_RELAYS,
  searchRelays: DEFAULT_SEARCH_RELAYS,
  /** Chosen before there was an account. A getter, so that importing this file doesn't read storage. */
  get preferredVoiceServer() {
    return getPreferredVoiceServer();
  },
  automaticSettingsSync: true,
  useAppRelays: true,
  useUserRelays: false,
  relayMetadata: { relays: [], updatedAt: 0 },
  dmRelays: [],
  blossomServerMetadata: { servers: [], updatedAt: 0 },
  lastChannelByServer: {},
  mutedCommunities: [],
  mutedChannels: [],
  notifLevels: {},
  pushPrefs: DEFAULT_PUSH_PREFS,
  dmProtocol: {},
  dmTypingIndicators: true,
  dmsDisabled: false,
  pinnedDms: [],
  topicSubscriptions: [],
  definitions: [],
  definitionsAutoAttach: false,
  closedDms: {},
  acceptedDms: [],
  startedDms: [],
  showDmRequests: true,
  showDmPreviews: true,
  mutedWords: [],
  showRecentRailDms: true,
  discoverCuration: '',
  discoverUnfiltered: false,
  stripTrackingParams: true,
  mediaProxies: [],
  communityMediaAutoload: 'trusted',
  communityMediaKnownHostsOnly: true,
  trustedMediaHosts: [],
  messageHoverActions: true,
  replyGestures: 'swipe',
  foldSimilarMessages: true,
  spamSensitivity: 'standard',
  spamExemptBridged: false,
  absoluteTimestamps: false,
  showDiscover: true,
  currencyDisplay: 'usd',
  defaultZapMethod: 'bitcoin',
  zapsEnabled: true,
  accountStandingSeen: false,
  meshIncognito: true,
  meshEnabled: false,
  androidBackLeavesApp: true,
};

/** The settings about notifications, which are synced in a document of their own. */
export const NOTIFICATION_CONFIG_KEYS = [
  'notifLevels',
  'mutedCommunities',
  'mutedChannels',
  'pushPrefs',
] as const satisfies readonly (keyof AppConfig)[];
