// "Sync now": copies everything that an account has on this device and its relays to each relay that it publishes to.
import { publishedWriteRelays } from '#src/core/config/account-relays.ts';
import { PROFILE_LOOKUP_RELAYS } from '#src/core/config/relays.ts';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { deliverEvent } from '#src/core/publish/deliver-event.ts';
import { signedCopyForRetry } from '#src/core/publish/outbox.ts';
import { publishTimeoutFor } from '#src/core/publish/publish-timeout.ts';
import { queryRelayListOn, RELAY_LIST_KIND } from '#src/core/relay/relay-list.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { DM_RELAY_LIST_KIND } from '#src/accounts/lists/dm-relays/dm-relay-list.ts';
import { MEDIA_SERVER_LIST_KIND } from '#src/accounts/lists/media-servers/media-server-list.ts';
import { changeList, evenIfQueued } from '#src/accounts/lists/own/change-list.ts';
import { pickNewestReplaceable } from '#src/accounts/lists/own/editions.ts';
import { SEARCH_RELAY_LIST_KIND } from '#src/accounts/lists/search-relays/search-relay-list.ts';
import { SETTINGS_UNREADABLE, writeSettingsDoc } from '#src/accounts/settings/documents/write-settings-doc.ts';
import { ConfigDoc } from '#src/accounts/settings/sync/config-doc.ts';
import { CONFIG_DOC_NAMES, type ConfigDocName } from '#src/accounts/settings/sync/config-fields.ts';
import { selfStateFilters } from '#src/accounts/settings/live/self-state.ts';
import { joinCreatorInvites } from '#src/community/admin/invites/creator-invite-list.ts';
import { queryEachRelay } from '#src/core/relay/query-each-relay.ts';
import { syncDmIndex } from '#src/dm/index/sync-index.ts';
import { syncFavoriteGifs } from '#src/personal/gifs/sync-favorite-gifs.ts';
import { copyCommunities, copySetup, type SetupAccess } from './copy-setup.ts';
import { openSetup, SETUP_UNREADABLE } from './open-setup.ts';

const MESSAGES = messageDescriptorMap({
  noEncryptedSettings: {
    id: 'usePublishPortableSetup.noEncryptedSettings',
    defaultMessage: "Your way of signing in can't encrypt settings",
  },
  noWriteRelay: {
    id: 'usePublishPortableSetup.noWriteRelay',
    defaultMessage: 'Publish a NIP-65 write relay first',
  },
  listUnread: {
    id: 'usePublishPortableSetup.nip65RefreshFailed',
    defaultMessage: 'Could not refresh your signed NIP-65 list; nothing was published',
  },
  noSignature: {
    id: 'usePublishPortableSetup.noRetainedSignature',
    defaultMessage:
      'A newer local setup record (kind {kind}) has no retained signature; refusing to mirror an older relay copy',
  },
});

const UNREADABLE = messageDescriptorMap({
  communitiesAbsent: {
    id: 'usePublishPortableSetup.communityNotDelivered',
    defaultMessage: 'Your complete community list did not reach the account relays; nothing was published',
  },
  invites: {
    id: 'usePublishPortableSetup.inviteDecryptFailed',
    defaultMessage: 'Your creator invite records could not be decrypted; nothing was published',
  },
});

const READ_TIMEOUT_MS = 8_000;
/** The list is on many relays, so it doesn't wait long for the rest. */
const LIST_GRACE_MS = 2_000;
/**
 * These lists tell others where to find the account. If no relay has one any more, it isn't published again without the
 * user's request.
 */
const ADDRESS_KINDS = [RELAY_LIST_KIND, SEARCH_RELAY_LIST_KIND, DM_RELAY_LIST_KIND, MEDIA_SERVER_LIST_KIND];

export interface SyncReport {
  /** The number of events in the setup. */
  readonly records: number;
  readonly destinations: number;
  /** How often a relay didn't accept an event. They are sent when the relay is available again. */
  readonly rejectedDeliveries: number;
}

/** Rejects with a message for the user. */
export async function syncNow(access: SetupAccess): Promise<SyncReport> {
  const { pool, settings, user } = access;
  const targets = publishedWriteRelays(settings.getConfig(), user.pubkey);
  if (!user.signer.nip44) throw new Error(translate(MESSAGES.noEncryptedSettings));
  if (targets.length === 0) throw new Error(translate(MESSAGES.noWriteRelay));
  const found = await requireRelayList(access, targets);
  await requireWhole(access, targets, found);
  await shareCommunities(access, targets);
  await Promise.all([
    writeConfigDocs(access),
    syncDmIndex(access),
    syncFavoriteGifs(access).catch(unlessQueued),
    joinCreatorInvites(access),
    publishMissingLists(access),
  ]);

  const { count, records, refused } = await copySetup(access, targets, found);
  // Other apps and devices look here for the relay list, and for nothing else.
  const lookup = PROFILE_LOOKUP_RELAYS.filter((url) => !targets.includes(url));
  const deliveries = records
    .filter(({ kind }) => kind === RELAY_LIST_KIND)
    .map((list) => deliverEvent(pool, list, { relays: lookup }, publishTimeoutFor(user.method)));
  const missed = (await Promise.all(deliveries)).flatMap(({ rejected }) => rejected);
  const undelivered = [...refused.flatMap((record) => record.relays), ...missed];
  return { records: count, destinations: targets.length, rejectedDeliveries: undelivered.length };
}

const unlessQueued = (error: unknown): void => {
  if (!isPublishQueuedError(error)) throw error;
};

/**
 * Other devices need this list to find everything else, so nothing is sent without it, or if no relay would accept it.
 * Resolves to the list if a relay has it.
 */
async function requireRelayList(
  { pool, relays, store, user: { pubkey } }: SetupAccess,
  targets: readonly RelayUrl[],
): Promise<readonly NostrEvent[]> {
  const places = [...relays, ...targets];
  const signal = AbortSignal.timeout(READ_TIMEOUT_MS);
  const [{ answered, discovery }, stored] = await Promise.all([
    queryRelayListOn(pool, pubkey, [...places, ...PROFILE_LOOKUP_RELAYS], signal, { graceMs: LIST_GRACE_MS }),
    store.query([{ kinds: [RELAY_LIST_KIND], authors: [pubkey], limit: 1 }]).catch(() => []),
  ]);
  const isHeard = places.some((url) => answered.includes(url));
  if (!isHeard || !(discovery ?? stored[0])) throw new Error(translate(MESSAGES.listUnread));
  if (!discovery) return [];
  await store.event(discovery.event);
  return [discovery.event];
}

/** Nothing is sent either if part of the existing data can't be merged with what this device has. */
async function requireWhole(
  access: SetupAccess,
  targets: readonly RelayUrl[],
  found: readonly NostrEvent[],
): Promise<void> {
  const { keys, pool, relays, store, user } = access;
  const filters = selfStateFilters(user.pubkey, keys);
  const [{ events }, stored] = await Promise.all([
    queryEachRelay(pool, [...relays, ...targets], filters),
    store.query(filters).catch(() => []),
  ]);
  const signed = new Set([...events, ...found].map(({ id }) => id));
  for (const kind of ADDRESS_KINDS) {
    const newest = pickNewestReplaceable<Rumor>([...events, ...found, ...stored], user.pubkey, kind);
    if (!newest || signed.has(newest.id)) continue;
    await signedCopyForRetry(newest).catch(() => {
      throw new Error(translate(MESSAGES.noSignature, { kind: String(kind) }));
    });
  }
  await openSetup(access, events, { ...SETUP_UNREADABLE, ...UNREADABLE, settings: SETTINGS_UNREADABLE });
}

/** The first copy sends what is missing, and the second one checks whether it has arrived. */
async function shareCommunities(access: SetupAccess, targets: readonly RelayUrl[]): Promise<void> {
  if ((await copyCommunities(access, targets)).isHeld || (await copyCommunities(access, targets)).isHeld) return;
  throw new Error(translate(UNREADABLE.communitiesAbsent));
}

/** Writes this device's settings, merged with those of other devices. */
async function writeConfigDocs(access: SetupAccess): Promise<void> {
  const { keys, settings, user } = access;
  const write = async (name: ConfigDocName) => {
    const doc = new ConfigDoc(name, user.pubkey, settings.updateConfig);
    const author = keys.keyring?.settings[name].pubkey;
    const change = async (editions: Parameters<ConfigDoc['takeIn']>[0]) => {
      await doc.takeIn(editions);
      return editions[0]?.event.pubkey !== author || doc.hasUnsent() ? doc.values() : undefined;
    };
    await writeSettingsDoc(access, name, change, {
      ancestors: doc.knownIds,
      onSigned: (version) => doc.addOwn(version),
    }).catch(unlessQueued);
  };
  await Promise.all(CONFIG_DOC_NAMES.map(write));
}

/**
 * Publishes lists that the account never had, with the values from this device. Only if every relay has answered,
 * because a silent one may have a list that no other relay has.
 */
async function publishMissingLists({ pool, relays, settings, store, user }: SetupAccess): Promise<void> {
  const { blossomServerMetadata, dmRelays, searchRelays } = settings.getConfig();
  const lists = [
    { kind: SEARCH_RELAY_LIST_KIND, tags: searchRelays.map((url) => ['relay', url]) },
    { kind: DM_RELAY_LIST_KIND, tags: dmRelays.map((url) => ['relay', url]) },
    { kind: MEDIA_SERVER_LIST_KIND, tags: blossomServerMetadata.servers.map((url) => ['server', url]) },
  ];
  const listAccess = { nostr: pool, eventStore: Promise.resolve(store), user, relays };
  const publish = ({ kind, tags }: (typeof lists)[number]) =>
    evenIfQueued(
      changeList(listAccess, {
        kind,
        unconfirmed: MESSAGES.listUnread,
        edit: ({ isComplete, newest }) => (newest || !isComplete ? undefined : { tags, content: '' }),
      }),
    );
  await Promise.all(lists.filter(({ tags }) => tags.length > 0).map(publish));
}
