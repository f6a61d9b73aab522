// Keys of the query cache for other pages, dialogs, and cards in messages. The first conversation needs none of them.
import { fnv1a32 } from '../fnv1a.ts';

/**
 * Stands for many people. The cache compares whole keys whenever somebody draws, such as with each typed letter, and a
 * community can have thousands of members.
 */
const crowdOf = (pubkeys: readonly string[]): string => `${pubkeys.length}:${fnv1a32(pubkeys.join())}`;

/** People whom search relays found for some letters. */
export const searchProfilesKey = (query: string) => ['search-profiles', query] as const;
/** The names of the people whom a text mentions. */
export const mentionNamesKey = (pubkeys: readonly string[]) => ['mention-names', pubkeys.join()] as const;
/** The profiles of a list of people. */
export const followProfilesKey = (pubkeys: readonly string[]) =>
  ['follow-profiles', crowdOf(pubkeys.toSorted())] as const;
/** An event that a text points at, or null. The same event may be found by other relays or another author. */
export const eventKey = (id = '', relays: readonly string[] = [], author = '', isSearched = false) =>
  ['event', id, relays, author, isSearched] as const;
/** The newest edition that an address leads to, or null. */
export const addressedEventKey = (kind = 0, pubkey = '', identifier = '') =>
  ['addr-event', kind, pubkey, identifier] as const;
/** What links between places of the program show of where they lead. */
export const selfLinkRumorKey = (id = '', relay = '') => ['self-link-rumor', id, relay] as const;
export const selfLinkCommunityRumorKey = (communityId: string, id = '') =>
  ['self-link-t2-rumor', communityId, id] as const;

export const magazineIssuesKey = (pubkey: string, identifier: string) =>
  ['magazine-issues', pubkey, identifier] as const;

/** What a web page says of itself, or null. */
export const linkPreviewKey = (url: string) => ['link-preview', url] as const;
/** The card of a web page, whose words are in this language. */
export const richEmbedKey = (url: string, locale: string) => ['rich-embed', url, locale] as const;
/** Who among some people is a program, as these relays say. */
export const botFlagsKey = (pubkeys: readonly string[], relays: readonly string[]) =>
  ['bot-flags', crowdOf(pubkeys), relays.join(',')] as const;
/** The commands of some bots. */
export const botManifestsKey = (bots: readonly string[], relays: readonly string[]) =>
  ['bot-manifests', bots.join(','), relays.join(',')] as const;
/** Which pack each picture of an emoji comes from, as far as the device knows. */
export const EMOJI_PACK_INDEX_KEY = ['emoji-pack-url-index'] as const;
/** The same of one picture, as relays say. */
export const emojiSourceKey = (url: string, author: string) => ['emoji-source-remote', url, author] as const;
/** Whether a Cashu token has been redeemed. */
export const cashuStateKey = (token: string) => ['cashu-state', token] as const;
export const userStatusQueryKey = (type: string, pubkey = '') => ['user-status', type, pubkey] as const;
/** The reactions that an account wants at hand. */
export const quickReactionsKey = (pubkey = '') => ['quick-reactions', pubkey] as const;

/** The photos and videos of this phone. Each change of what may be seen begins a new list. */
export const deviceGalleryKey = (list: number) => ['device-gallery', list] as const;
export const galleryThumbnailKey = (id: string, modified: number) => ['gallery-thumbnail', id, modified] as const;

/** GIFs that a service has found; without a query those that many people send. */
export const gifsKey = (service: string, query: string) =>
  query ? ([service, 'search', query] as const) : ([service, 'trending'] as const);

export const SETTINGS_ROOTS_KEY = ['settings-root'] as const;
/** The `SettingsKeys` of an account. */
export const settingsRootQueryKey = (pubkey: string) => [...SETTINGS_ROOTS_KEY, pubkey] as const;
/** The newest version of a synced document with all its versions, or null. */
export const settingsDocQueryKey = (name: string, pubkey?: string) =>
  pubkey === undefined ? (['settings-doc', name] as const) : (['settings-doc', name, pubkey] as const);
/** The emoji of an account's own. */
export const CUSTOM_EMOJIS_KEY = ['custom-emojis'] as const;
/** The emoji list of one account, with the packs that it names. */
export const customEmojisQueryKey = (pubkey = '') => [...CUSTOM_EMOJIS_KEY, pubkey] as const;
/** The emoji packs that an account has published. */
export const publishedPacksKey = (pubkey = '') => ['my-published-packs', pubkey] as const;
/** The themes that an account has published. */
export const userThemesKey = (pubkey = '') => ['user-themes', pubkey] as const;
export const GIF_FAVORITES_SYNC_KEY = ['favorite-gifs-sync'] as const;
/** What the account's documents say, under these settings roots. */
export const favoriteGifsSyncKey = (pubkey: string, roots: readonly string[]) =>
  [...GIF_FAVORITES_SYNC_KEY, pubkey, roots.join()] as const;
export const DM_CONVERSATIONS_SYNC_KEY = ['dm-conversations-sync'] as const;
/** All that lies under the settings root. */
export const SETTINGS_DEPENDENT_KEYS = [['settings-doc'], GIF_FAVORITES_SYNC_KEY, DM_CONVERSATIONS_SYNC_KEY] as const;

/** Whom an account follows, as this device has stored it. */
export const storedFollowListKey = (pubkey = '') => ['contact-list-stored', pubkey] as const;
/** Where an account wants its private messages. */
export const dmRelayListKey = (pubkey = '') => ['dm-relay-list', pubkey] as const;
/** The same of somebody else, whose own relays may be asked or not. */
export const peerDmRelaysKey = (pubkey: string, relays: readonly string[], isKnown: boolean) =>
  ['dm-relay-list', 'peer', pubkey, relays.join(','), isKnown] as const;
export const mediaServerListKey = (pubkey = '') => ['blossom-server-list', pubkey] as const;
export const searchRelayListKey = (pubkey = '') => ['search-relay-list', pubkey] as const;
/** How somebody can be paid. */
export const paymentTargetsKey = (pubkey = '') => ['payment-targets', pubkey] as const;
/** What somebody is called on one server. */
export const serverProfileQueryKey = (relay = '', pubkey = '') => ['server-profile', relay, pubkey] as const;

/** Names the changes to the community list; they run one after another. */
export const COMMUNITY_LIST_MUTATION_KEY = ['tavrine-list'] as const;
/** The newest messages of all channels; without the rest, every such query of the community. */
export const communityFeedKey = (communityId: string | null, ...read: readonly unknown[]) =>
  ['tavrine-community-feed', communityId, ...read] as const;
/** What is answered by messages of these channels, and older than them. */
export const replyParentsKey = (communityId: string | null, channelIds: string, messageIds: string) =>
  ['tavrine', 'reply-parents', communityId, channelIds, messageIds] as const;

/** Messages that hold some words, as far as the device has them. */
export const channelSearchKey = (communityId: string | null, ...search: unknown[]) =>
  ['tavrine', 'search', communityId, ...search] as const;
/** Whether the device has everything that was written in these channels. */
export const searchCoverageKey = (channelIds: readonly string[]) =>
  ['tavrine', 'search-coverage', channelIds.join()] as const;
/** What has been reported to the moderators of a community. */
export const communityReportsKey = (communityId: string) => ['tavrine', 'reports', communityId] as const;
/** One attempt of an account to get into the community of this deployment. */
export const flagshipJoinKey = (pubkey: string | undefined, communityId: string, attempt: number) =>
  ['flagship-join', pubkey, communityId, attempt] as const;
/** What an invite link leads to, once without and once with the person's trust in it. */
export const invitePreviewKey = (naddr: string, secret: string, isTrusted: boolean) =>
  ['invite-preview', naddr, secret, isTrusted] as const;

/** Messages that mention the account. `search` tells how they are looked for. */
export const mentionsQueryKey = (communityId: string | null, pubkey: string | undefined, ...search: unknown[]) =>
  ['tavrine-mentions', communityId, pubkey, ...search] as const;

/** What the account's communities notify of while the program is closed. */
export const COMMUNITY_SUBS_KEY = ['tavrine', 'notif-subs'] as const;
export const communitySubsKey = (entriesHash: string, viewer: string | null) =>
  [...COMMUNITY_SUBS_KEY, entriesHash, viewer] as const;

/** The announcements of the repositories that are attached to channels. */
export const gitAnnouncementsKey = (addresses: readonly string[]) =>
  ['native-notifications', 'git-announcements', addresses.join('|')] as const;

/** Reads the control entries and guestbooks of all communities again. */
export const CONTROL_SWEEP_KEY = ['control-plane-sync'] as const;
/** The channels whose history is fetched in the background. */
export const HISTORY_WALK_KEY = ['tavrine', 'history-walk'] as const;

/** Whether a media server answers. */
export const mediaServerReachableKey = (server: string) => ['blossom-reachable', server] as const;

/** How much the program keeps on this device. */
export const STORAGE_USAGE_KEY = ['storage-usage'] as const;
/** The `RelayInfo` of a relay. */
export const relayInfoKey = (relayUrl: string) => ['relay-info', relayUrl] as const;
