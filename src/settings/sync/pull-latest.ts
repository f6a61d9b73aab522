// "Pull latest": this device adopts what the account's relays have. Everything is read first, and if a part can't be
// decrypted, nothing is adopted.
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
import { DM_RELAY_LIST_KIND } from '#src/accounts/lists/dm-relays/dm-relay-list.ts';
import { MEDIA_SERVER_LIST_KIND } from '#src/accounts/lists/media-servers/media-server-list.ts';
import { SEARCH_RELAY_LIST_KIND } from '#src/accounts/lists/search-relays/search-relay-list.ts';
import { readLatestSettingsDoc } from '#src/accounts/settings/documents/read-settings-doc.ts';
import { readSettingsRoot } from '#src/accounts/settings/keys/read-settings-root.ts';
import { settingsRootEvents } from '#src/accounts/settings/keys/settings-root.ts';
import { ConfigDoc } from '#src/accounts/settings/sync/config-doc.ts';
import { CONFIG_DOC_NAMES } from '#src/accounts/settings/sync/config-fields.ts';
import { selfStateFilters } from '#src/accounts/settings/live/self-state.ts';
import { takeInInvites } from '#src/community/admin/invites/creator-invite-list.ts';
import { mergeDmConversationIndex } from '#src/dm/index/merged-index.ts';
import { mergeFavoriteGifEntries } from '#src/personal/gifs/favorite-gifs.ts';
import type { SetupAccess } from './copy-setup.ts';
import { type OpenedSetup, openSetup } from './open-setup.ts';
import { newestRecords } from './plan-portable-copy.ts';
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
  serverListDecryptFailed: {
    id: 'usePullPortableSetup.serverListDecryptFailed',
    defaultMessage: 'Your server list could not be decrypted; nothing was restored',
  },
  searchRelaysDecryptFailed: {
    id: 'usePullPortableSetup.searchRelaysDecryptFailed',
    defaultMessage: 'Your search-relay list could not be decrypted; nothing was restored',
  },
});

const UNREADABLE = messageDescriptorMap({
  settings: {
    id: 'usePullPortableSetup.settingsDecryptFailed',
    defaultMessage: 'Your private OSTREL settings ({name}) could not be decrypted; nothing was restored',
  },
  communities: {
    id: 'usePullPortableSetup.communityDecryptFailed',
    defaultMessage: 'Your encrypted community list could not be decrypted; nothing was restored',
  },
  fragments: {
    id: 'usePullPortableSetup.fragmentsMissing',
    defaultMessage:
      'Only {found} of {declared} parts of the list of your communities were found, so nothing was restored. Try again later.',
  },
  invites: {
    id: 'usePullPortableSetup.inviteDecryptFailed',
    defaultMessage: 'Your creator invite records could not be decrypted; nothing was restored',
  },
  dmIndex: {
    id: 'usePullPortableSetup.dmIndexDecryptFailed',
    defaultMessage: 'Your DM conversation index could not be decrypted completely; nothing was restored',
  },
  gifs: {
    id: 'usePullPortableSetup.gifFavoritesDecryptFailed',
    defaultMessage: 'Your GIF favorites could not be decrypted completely; nothing was restored',
  },
});

const TIMEOUT_MS = 8_000;
/** The list is on many relays, so it doesn't wait long for the rest. */
const LIST_GRACE_MS = 2_000;
/** These lists are public, so they need no key. */
const PUBLIC_KINDS: readonly number[] = [RELAY_LIST_KIND, DM_RELAY_LIST_KIND, MEDIA_SERVER_LIST_KIND];

export interface PullReport {
  /** The number of events in the setup. */
  readonly records: number;
  /** The number of relays that have answered. */
  readonly sources: number;
  /** Whether the received settings specify a voice server. */
  readonly voiceServer: boolean;
  /** The signer can't decrypt, so only the public lists were adopted. */
  readonly publicOnly: boolean;
}

/** Rejects with a message for the user. */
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
    queryRelaySet(pool, sources, selfStateFilters(pubkey, keys), AbortSignal.timeout(TIMEOUT_MS));
  let { answered, events } = await read(access.keys);
  // One of the events contains the keys of the documents.
  const roots = settingsRootEvents(events, pubkey);
  await Promise.all(roots.map((event) => store.event(event)));
  const keys = signer.nip44 ? await readSettingsRoot(store, signer, pubkey) : access.keys;
  if (signer.nip44 && roots.length > 0 && !keys.keyring) throw new Error(translate(MESSAGES.rootDecryptFailed));
  if (keys.keyring?.id !== access.keys.keyring?.id) ({ answered, events } = await read(keys));

  const opened = signer.nip44 && (await openPrivateParts({ ...access, keys, relays: sources }, events));
  const records = newestRecords(events, pubkey, keys).filter(({ kind }) => opened || PUBLIC_KINDS.includes(kind));
  const count = records.length + (opened?.fragmentCount ?? 0);
  if (count === 0) throw new Error(translate(MESSAGES.notFound));

  const [metadata] = opened?.docs.get('metadata') ?? [];
  const { stored } = await readLatestSettingsDoc({ store, signer, pubkey, keys }, 'metadata');
  const isNews = metadata !== undefined && metadata.event.id !== stored?.event.id;
  await Promise.all(records.map((event) => store.event(event)));
  if (found) adoptRelayList(settings, found);
  if (opened) await takeOver(access, opened);
  return {
    records: count,
    sources: answered.length,
    voiceServer: isNews && Boolean(metadata.doc['preferredVoiceServer']),
    publicOnly: !opened,
  };
}

/** Merges the received data with what is on this device. */
async function takeOver(access: SetupAccess, { dmIndex, docs, gifs, invites }: OpenedSetup): Promise<void> {
  const { settings, user } = access;
  for (const name of CONFIG_DOC_NAMES) {
    const versions = docs.get(name) ?? [];
    if (versions.length > 0) await new ConfigDoc(name, user.pubkey, settings.updateConfig).takeIn(versions);
  }
  await Promise.all([
    mergeDmConversationIndex(user.pubkey, dmIndex),
    mergeFavoriteGifEntries(user.pubkey, gifs),
    takeInInvites(access, invites),
  ]);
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

async function openPrivateParts(access: SetupAccess, events: readonly NostrEvent[]): Promise<OpenedSetup> {
  const { pubkey, signer } = access.user;
  for (const [kind, failure] of [
    [GROUP_LIST_KIND, MESSAGES.serverListDecryptFailed],
    [SEARCH_RELAY_LIST_KIND, MESSAGES.searchRelaysDecryptFailed],
  ] as const) {
    const part = await openPrivateTags(pickNewestReplaceable(events, pubkey, kind), signer, `list ${kind}`);
    if (!part?.isList) throw new Error(translate(failure));
  }
  return openSetup(access, events, UNREADABLE);
}
