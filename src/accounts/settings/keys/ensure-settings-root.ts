import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';
import { nowSeconds } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { PROFILE_LOOKUP_RELAYS } from '#src/core/config/relays.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { settingsRootLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { newestRelayListEvent, parseRelayListTags, RELAY_LIST_KIND } from '#src/core/relay/relay-list.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { nextEditionSecs } from '../../lists/own/editions.ts';
import { queryAccountRelays } from '../../lists/own/query-account-relays.ts';
import { deliverToAccountRelays } from '../documents/deliver-to-account-relays.ts';
import { hasLegacySettingsDoc } from '../documents/legacy-settings-docs.ts';
import { isSignerSilent } from '../../signers/signer-silence.ts';
import { addRoots, keepKnownRoots, readKnownRoots } from './known-roots.ts';
import { keysOf, readSettingsRoot } from './read-settings-root.ts';
import { isRootRefused, noteRootRefusal } from './root-refusal.ts';
import type { SettingsKeys } from './settings-keyring.ts';
import {
  APP_DATA_KIND,
  settingsRootEvents,
  settingsRootFilter,
  settingsRootTags,
  writeSettingsRoot,
} from './settings-root.ts';

const MESSAGES = messageDescriptorMap({
  noNip44: { id: 'settingsRoot.noNip44', defaultMessage: "Your way of signing in can't encrypt settings" },
  noRelay: {
    id: 'settingsRoot.noRelay',
    defaultMessage: 'Add an account write relay before synchronizing private settings',
  },
  notSetUp: {
    id: 'settingsRoot.notSetUp',
    defaultMessage: 'Settings sync has not been set up for this account',
  },
  noAnswer: { id: 'settingsRoot.noAnswer', defaultMessage: 'No account relay answered the settings root read' },
  fewAnswers: {
    id: 'settingsRoot.fewAnswers',
    defaultMessage: 'Too few of your relays answer to begin syncing your settings. Try again later.',
  },
  unreadable: { id: 'settingsRoot.unreadable', defaultMessage: "The account's settings root could not be decrypted" },
});

const READ_TIMEOUT_MS = 8_000;

export interface SettingsRootAccess {
  readonly pool: RelayPool;
  readonly store: EventStore;
  readonly user: SignedInUser;
  /** The relays with the account's own data. */
  readonly relays: readonly string[];
}

/**
 * The keys of the account's synced documents. If the account has no root, one is created, but only if explicitly
 * requested or if there are documents of older builds. Rejects with a message for the user.
 */
export function ensureSettingsRoot(
  access: SettingsRootAccess,
  isExplicit: boolean,
  onCreated: (keys: SettingsKeys) => Promise<void>,
): Promise<SettingsKeys> {
  return withTabLock(settingsRootLock(access.user.pubkey), async () => {
    const { store, user } = access;
    const known = await readSettingsRoot(store, user.signer, user.pubkey);
    return known.keyring ? known : findOrCreate(access, isExplicit, onCreated);
  });
}

async function findOrCreate(
  { pool, store, user, relays }: SettingsRootAccess,
  isExplicit: boolean,
  onCreated: (keys: SettingsKeys) => Promise<void>,
): Promise<SettingsKeys> {
  const { pubkey, signer } = user;
  if (!signer.nip44) throw new Error(translate(MESSAGES.noNip44));
  if (relays.length === 0) throw new Error(translate(MESSAGES.noRelay));
  const isWanted = isExplicit || (!isRootRefused(pubkey) && (await hasLegacySettingsDoc(store, pubkey)));
  if (!isWanted) throw new Error(translate(MESSAGES.notSetUp));

  const { answered, events, homes } = await readHomes(pool, relays, pubkey);
  const found = settingsRootEvents(events, pubkey);
  if (found.length > 0) {
    await Promise.all(found.map((event) => store.event(event)));
    const keys = await readSettingsRoot(store, signer, pubkey);
    if (!keys.keyring) throw new Error(translate(MESSAGES.unreadable));
    return keys;
  }
  if (answered.length === 0) throw new Error(translate(MESSAGES.noAnswer));
  if (answered.length * 2 <= homes.length) throw new Error(translate(MESSAGES.fewAnswers));

  const isComplete = answered.length === homes.length;
  const createdAtSecs = nextEditionSecs(undefined, isComplete, nowSeconds());
  const { event, root } = await signNewRoot(user, signer.nip44, createdAtSecs).catch((error: unknown) => {
    if (!isSignerSilent(error)) noteRootRefusal(pubkey);
    throw error;
  });
  const roots = addRoots(await readKnownRoots(pubkey), [{ root, eventId: event.id, createdAt: event.created_at }]);
  await keepKnownRoots(pubkey, roots);
  const keys = keysOf(roots);
  await deliverToAccountRelays(pool, store, event, homes, { label: 'settings root' }).catch((error: unknown) =>
    console.warn('Settings root delivery incomplete:', error),
  );
  await onCreated(keys).catch((error: unknown) => console.warn('Settings migration incomplete:', error));
  return keys;
}

/**
 * Looks for roots on all relays of the account. A second root would hide all data under the first one from new devices.
 * So the relays in the account's published list are included, even if this device doesn't know that list yet.
 */
async function readHomes(pool: RelayPool, relays: readonly string[], pubkey: string) {
  const filters = [settingsRootFilter(pubkey), { kinds: [RELAY_LIST_KIND], authors: [pubkey], limit: 1 }];
  const read = (urls: readonly string[]) =>
    queryAccountRelays(pool, urls, filters, AbortSignal.timeout(READ_TIMEOUT_MS));
  const places = normalizeRelayList([...relays, ...PROFILE_LOOKUP_RELAYS]);
  const first = await read(places);
  const list = newestRelayListEvent(first.events.filter((event) => event.pubkey === pubkey));
  if (!list) return { ...first, homes: places };

  const named = parseRelayListTags(list).flatMap(({ url, write }) => (write ? [url] : []));
  const others = named.filter((url) => !places.includes(url));
  const second = others.length > 0 ? await read(others) : undefined;
  const homes = normalizeRelayList([...relays, ...named]);
  return {
    events: [...first.events, ...(second?.events ?? [])],
    answered: [...first.answered, ...(second?.answered ?? [])].filter((url) => homes.includes(url)),
    homes,
  };
}

async function signNewRoot(
  { pubkey, signer }: SignedInUser,
  nip44: NonNullable<SignedInUser['signer']['nip44']>,
  createdAtSecs: number,
): Promise<{ readonly event: NostrEvent; readonly root: string }> {
  const root = bytesToHex(randomBytes(32));
  const event = await signer.signEvent({
    kind: APP_DATA_KIND,
    content: await nip44.encrypt(pubkey, writeSettingsRoot(root)),
    tags: settingsRootTags(),
    created_at: createdAtSecs,
  });
  return { event, root };
}
