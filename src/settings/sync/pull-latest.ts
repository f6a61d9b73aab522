// "Pull latest": this device takes over what the account's relays hold. It is read whole first, and when a part of it
// can't be opened nothing is taken over.
import { accountWriteRelays, publishedWriteRelays } from '#src/core/config/account-relays.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { PROFILE_LOOKUP_RELAYS } from '#src/core/config/relays.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { queryRelaySet } from '#src/core/relay/relay-set-query.ts';
import { type RelayListDiscovery, relayListFromEvent, RELAY_LIST_KIND } from '#src/core/relay/relay-list.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { GROUP_LIST_KIND } from '#src/accounts/lists/groups/group-list.ts';
import { pickNewestReplaceable } from '#src/accounts/lists/own/editions.ts';
import { openPrivateTags } from '#src/accounts/lists/own/private-tags.ts';
import { SEARCH_RELAY_LIST_KIND } from '#src/accounts/lists/search-relays/search-relay-list.ts';
import {
  openSettingsDocEditions,
  type SettingsDocVersion,
} from '#src/accounts/settings/documents/read-settings-doc.ts';
import { readSettingsRoot } from '#src/accounts/settings/keys/read-settings-root.ts';
import { SETTINGS_DOC_NAMES, type SettingsDocName } from '#src/accounts/settings/keys/settings-keyring.ts';
import { settingsRootEvents } from '#src/accounts/settings/keys/settings-root.ts';
import { ConfigDoc } from '#src/accounts/settings/sync/config-doc.ts';
import { CONFIG_DOC_NAMES } from '#src/accounts/settings/sync/config-fields.ts';
import { fetchCommunityListFragments } from '#src/community/sync/list/fetch-fragments.ts';
import { heldFragmentCount } from '#src/community/sync/list/fragment-set.ts';
import { mergeDmConversationIndex } from '#src/dm/index/merged-index.ts';
import { readDmConversationIndex } from '#src/dm/index/sync-index.ts';
import type { SetupAccess } from './copy-setup.ts';
import { newestRecords, portableFilters } from './plan-portable-copy.ts';
import { adoptRelayList } from './relay-list.ts';

const MESSAGES = messageDescriptorMap({
  noWriteRelays: {
    id: 'usePullPortableSetup.noWriteRelays',
    defaultMessage: 'No NIP-65 write relays are available to pull from',
  },
  notFound: {
    id: 'usePullPortableSetup.notFound',
    defaultMessage: 'No portable setup was found on your account relays',
  },
  rootDecryptFailed: {
    id: 'usePullPortableSetup.rootDecryptFailed',
    defaultMessage: 'Your settings root could not be decrypted; nothing was restored',
  },
  settingsDecryptFailed: {
    id: 'usePullPortableSetup.settingsDecryptFailed',
    defaultMessage: 'Your private OSTREL settings ({name}) could not be decrypted; nothing was restored',
  },
  serverListDecryptFailed: {
    id: 'usePullPortableSetup.serverListDecryptFailed',
    defaultMessage: 'Your server list could not be decrypted; nothing was restored',
  },
  searchRelaysDecryptFailed: {
    id: 'usePullPortableSetup.searchRelaysDecryptFailed',
    defaultMessage: 'Your search-relay list could not be decrypted; nothing was restored',
  },
  communityDecryptFailed: {
    id: 'usePullPortableSetup.communityDecryptFailed',
    defaultMessage: 'Your encrypted community list could not be decrypted; nothing was restored',
  },
  fragmentsMissing: {
    id: 'usePullPortableSetup.fragmentsMissing',
    defaultMessage: 'Only {found} of {declared} community-list fragments were found; nothing was restored',
  },
});

const TIMEOUT_MS = 8_000;
/** The list lies on many relays. */
const LIST_GRACE_MS = 2_000;

export interface PullReport {
  /** How many events the setup consists of. */
  readonly records: number;
  /** How many relays have told what they hold. */
  readonly sources: number;
}

/** Fails with a text for the person. */
export async function pullLatest(access: SetupAccess): Promise<PullReport> {
  const { pool, settings, store, user } = access;
  const { pubkey, signer } = user;
  const found = await findRelayList(access);
  const config = settings.getConfig();
  const sources = normalizeRelayList([
    ...accountWriteRelays(config, pubkey),
    ...publishedWriteRelays(config, pubkey),
    ...(found?.relays.filter(({ write }) => write).map(({ url }) => url) ?? []),
  ]);
  if (sources.length === 0) throw new Error(translate(MESSAGES.noWriteRelays));

  const read = (keys: SetupAccess['keys']) =>
    queryRelaySet(pool, sources, portableFilters(pubkey, keys), AbortSignal.timeout(TIMEOUT_MS));
  let { answered, events } = await read(access.keys);
  // The keys of the documents lie in one of them.
  const roots = settingsRootEvents(events, pubkey);
  await Promise.all(roots.map((event) => store.event(event)));
  const keys = signer.nip44 ? await readSettingsRoot(store, signer, pubkey) : access.keys;
  if (signer.nip44 && roots.length > 0 && !keys.keyring) throw new Error(translate(MESSAGES.rootDecryptFailed));
  if (keys.keyring?.id !== access.keys.keyring?.id) ({ answered, events } = await read(keys));

  const opened = signer.nip44 ? await openPrivateParts({ ...access, keys, relays: sources }, events) : undefined;
  const records = newestRecords(events, pubkey, keys);
  const fragmentCount = opened?.fragmentCount ?? 0;
  if (records.length + fragmentCount === 0) throw new Error(translate(MESSAGES.notFound));

  await Promise.all(records.map((event) => store.event(event)));
  if (found) adoptRelayList(settings, found);
  for (const name of CONFIG_DOC_NAMES) {
    const versions = opened?.docs.get(name) ?? [];
    if (versions.length > 0) new ConfigDoc(name, pubkey, settings.updateConfig).takeIn(versions);
  }
  const { sets } = await readDmConversationIndex(events, { keys, user });
  await mergeDmConversationIndex(pubkey, sets);
  return { records: records.length + fragmentCount, sources: answered.length };
}

async function findRelayList({ pool, relays, settings, user }: SetupAccess): Promise<RelayListDiscovery | undefined> {
  const { appRelays } = settings.getConfig();
  const filter = { kinds: [RELAY_LIST_KIND], authors: [user.pubkey], limit: 1 };
  const places = [...relays, ...appRelays, ...PROFILE_LOOKUP_RELAYS];
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const { events } = await queryRelaySet(pool, places, [filter], signal, { graceMs: LIST_GRACE_MS });
  const newest = pickNewestReplaceable(events, user.pubkey, RELAY_LIST_KIND);
  return newest && relayListFromEvent(newest);
}

interface PrivateParts {
  /** By name, the newest edition first. */
  readonly docs: ReadonlyMap<SettingsDocName, readonly SettingsDocVersion[]>;
  readonly fragmentCount: number;
}

async function openPrivateParts(access: SetupAccess, events: readonly NostrEvent[]): Promise<PrivateParts> {
  const { keys, pool, relays, store, user } = access;
  const { pubkey, signer } = user;
  for (const [kind, failure] of [
    [GROUP_LIST_KIND, MESSAGES.serverListDecryptFailed],
    [SEARCH_RELAY_LIST_KIND, MESSAGES.searchRelaysDecryptFailed],
  ] as const) {
    const part = await openPrivateTags(pickNewestReplaceable(events, pubkey, kind), signer, `list ${kind}`);
    if (!part?.isList) throw new Error(translate(failure));
  }
  const docs = new Map<SettingsDocName, readonly SettingsDocVersion[]>();
  for (const name of SETTINGS_DOC_NAMES) {
    const versions = await openSettingsDocEditions({ store, signer, pubkey, keys }, name, events);
    if (!versions) throw new Error(translate(MESSAGES.settingsDecryptFailed, { name }));
    docs.set(name, versions);
  }
  const { set, unreadable } = await fetchCommunityListFragments(pool, user, relays);
  if (unreadable) throw new Error(translate(MESSAGES.communityDecryptFailed));
  if (set && !set.complete) {
    const found = heldFragmentCount(set);
    throw new Error(translate(MESSAGES.fragmentsMissing, { found, declared: set.declared }));
  }
  return { docs, fragmentCount: set?.declared ?? 0 };
}
