// What an account stores on its relays for itself, and which cached queries depend on it.
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import {
  COMMUNITY_LISTS_KEY,
  CUSTOM_EMOJIS_KEY,
  DM_CONVERSATIONS_SYNC_KEY,
  GIF_FAVORITES_SYNC_KEY,
  INVITE_LISTS_KEY,
  quickReactionsKey,
} from '#src/core/names/query-keys.ts';
import { authorQueryKey } from '#src/core/profiles/author-profile.ts';
import { dmRelayListKey } from '../../lists/dm-relays/use-dm-relay-list.ts';
import { followListKey } from '../../lists/follows/use-follow-list.ts';
import { GROUP_LISTS_KEY } from '../../lists/groups/use-user-group-list.ts';
import { mediaServerListKey } from '../../lists/media-servers/use-blossom-server-list.ts';
import { MUTE_LISTS_KEY } from '../../lists/mutes/load-mute-list.ts';
import { type OwnListKind, ownListsFilter } from '../../lists/own/own-lists.ts';
import { PROFILE_KIND } from '../../lists/own/profile-tags.ts';
import { paymentTargetsKey } from '../../lists/payments/payment-targets-key.ts';
import { searchRelayListKey } from '../../lists/search-relays/use-search-relay-list.ts';
import { LEGACY_SETTINGS_DOC_TAGS, settingsDocNameForLegacyTag } from '../documents/legacy-settings-docs.ts';
import { settingsDocQueryKey } from '../documents/settings-doc-key.ts';
import { allKeyrings, SETTINGS_DOC_NAMES, type SettingsDocKey, type SettingsKeys } from '../keys/settings-keyring.ts';
import { APP_DATA_KIND, dTagOf, isSettingsRoot, settingsRootTags } from '../keys/settings-root.ts';
import { SETTINGS_ROOTS_KEY } from '../keys/use-settings-keys.ts';

type QueryKey = readonly unknown[];

/** The query key for all accounts. */
const anyAccount = ([name]: QueryKey): QueryKey => [name];

/** By event kind. */
const LIST_KEYS: ReadonlyMap<number, QueryKey> = new Map<OwnListKind, QueryKey>([
  [3, anyAccount(followListKey())],
  [10_000, MUTE_LISTS_KEY],
  [10_007, anyAccount(searchRelayListKey())],
  [10_009, GROUP_LISTS_KEY],
  [10_050, anyAccount(dmRelayListKey())],
  [10_063, anyAccount(mediaServerListKey())],
  [10_030, CUSTOM_EMOJIS_KEY],
  [10_077, anyAccount(quickReactionsKey())],
  [10_133, anyAccount(paymentTargetsKey())],
  [33_302, COMMUNITY_LISTS_KEY],
  [13_303, INVITE_LISTS_KEY],
]);
/** Older builds marked these documents with a "t" tag. */
const TOPIC_KEYS: ReadonlyMap<string, QueryKey> = new Map<string, QueryKey>([
  ['sarvik-gif-favorites', GIF_FAVORITES_SYNC_KEY],
  ['sarvik-dm-conversations', DM_CONVERSATIONS_SYNC_KEY],
]);

/** The "d" tags of documents signed by the account itself. */
export const selfStateDTags = (): string[] => [
  ...settingsRootTags().map(([, d = '']) => d),
  ...LEGACY_SETTINGS_DOC_TAGS,
];

/** Filters for the account's lists and settings. */
export const selfStateFilters = (pubkey: string, keys?: SettingsKeys): NostrFilter[] => [
  ownListsFilter(pubkey),
  ...(keys ? settingsFilters(pubkey, keys) : []),
];

export function settingsFilters(pubkey: string, keys: SettingsKeys): NostrFilter[] {
  const ofAccount = { authors: [pubkey], kinds: [APP_DATA_KIND] };
  const derived = allKeyrings(keys).flatMap(({ byPubkey }) => [...byPubkey.keys()]);
  return [
    { ...ofAccount, '#d': selfStateDTags() },
    { ...ofAccount, '#t': [...TOPIC_KEYS.keys()] },
    ...(derived.length > 0 ? [{ authors: derived, kinds: [APP_DATA_KIND] }] : []),
  ];
}

/** The query key that an event of the account makes stale. */
export function queryKeyForEvent(event: Rumor): QueryKey | undefined {
  if (event.kind === PROFILE_KIND) return authorQueryKey(event.pubkey);
  if (event.kind !== APP_DATA_KIND) return LIST_KEYS.get(event.kind);
  if (isSettingsRoot(event)) return SETTINGS_ROOTS_KEY;
  const name = settingsDocNameForLegacyTag(dTagOf(event) ?? '');
  if (name) return settingsDocQueryKey(name);
  const topic = event.tags.find(([tag, value = '']) => tag === 't' && TOPIC_KEYS.has(value));
  return topic && TOPIC_KEYS.get(topic[1] ?? '');
}

/** The query key that a new edition of a derived document makes stale. */
export function queryKeyForSettingsKey({ ref }: Pick<SettingsDocKey, 'ref'>): QueryKey {
  if (ref.family === 'settings') return settingsDocQueryKey(ref.name);
  return ref.family === 'gif-favorites' ? GIF_FAVORITES_SYNC_KEY : DM_CONVERSATIONS_SYNC_KEY;
}

/** Everything that may be different on other relays. */
export const ALL_SELF_STATE_QUERY_KEYS: readonly QueryKey[] = [
  ...LIST_KEYS.values(),
  SETTINGS_ROOTS_KEY,
  ...SETTINGS_DOC_NAMES.map((name) => settingsDocQueryKey(name)),
  ...TOPIC_KEYS.values(),
];

/** Everything that is stored under the settings root. */
export const SETTINGS_DEPENDENT_KEYS = [['settings-doc'], GIF_FAVORITES_SYNC_KEY, DM_CONVERSATIONS_SYNC_KEY] as const;
