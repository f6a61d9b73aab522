// Writes a settings document. It is first read from the account's relays, and only those that have answered get the new
// edition. So an edition that this device hasn't seen is never replaced.
import { nowSeconds } from '#src/core/clock.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { settingsDocLock } from '#src/core/names/locks.ts';
import { isLargeEvent } from '#src/core/publish/large-event.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { nextEditionSecs } from '../../lists/own/editions.ts';
import { noteMissedRelays } from '../../lists/own/missed-relays.ts';
import { queryAccountRelays } from '../../lists/own/query-account-relays.ts';
import type { SettingsDocKey, SettingsDocName, SettingsKeys } from '../keys/settings-keyring.ts';
import { APP_DATA_KIND } from '../keys/settings-root.ts';
import { nextAncestry, shortId } from './ancestry.ts';
import { deliverToAccountRelays } from './deliver-to-account-relays.ts';
import { openSettingsDocEditions, settingsDocFilters, type SettingsDocVersion } from './read-settings-doc.ts';
import { mergeSettingsDoc, type SettingsDoc } from './settings-doc.ts';

export interface SettingsDocAccess {
  readonly pool: RelayPool;
  readonly store: EventStore;
  readonly user: SignedInUser;
  readonly keys: SettingsKeys;
  /** The relays with the account's own data. */
  readonly relays: readonly string[];
}

/**
 * Gets all editions from the relays and this device, newest first. The returned fields replace those of the newest
 * edition and must include what is new in the others. `undefined` leaves the document unchanged. `isLargeAccepted`:
 * whether a relay has an edition of more than 64 KiB, as written by older builds.
 */
export type SettingsDocChange = (
  editions: readonly SettingsDocVersion[],
  isLargeAccepted: boolean,
) => SettingsDoc | undefined | Promise<SettingsDoc | undefined>;

export interface SettingsDocWriteOptions {
  /** Called with the new edition before it is sent. */
  readonly onSigned?: (version: SettingsDocVersion) => void | Promise<void>;
  /** Further editions that the change includes, as returned by `shortId`. */
  readonly ancestors?: () => readonly string[];
}

/** `name`: the document's name. */
export const SETTINGS_UNREADABLE = messageDescriptor({
  id: 'usePublishPortableSetup.settingsDecryptFailed',
  defaultMessage: 'Could not decrypt your existing private settings ({name}); nothing was published',
});

/** From when the request is sent. */
const READ_TIMEOUT_MS = 8_000;
/** On relays that limit requests, it can wait for a minute until then, and nobody waits for the settings. */
const QUEUE_TIMEOUT_MS = 90_000;

/** Resolves to the new edition, if there is one. */
export function writeSettingsDoc(
  { pool, store, user, keys, relays }: SettingsDocAccess,
  name: SettingsDocName,
  change: SettingsDocChange,
  { onSigned, ancestors }: SettingsDocWriteOptions = {},
): Promise<SettingsDocVersion | undefined> {
  return withTabLock(settingsDocLock(user.pubkey, name), async () => {
    const key = keys.keyring?.settings[name];
    if (!key) throw new Error('No settings root');
    const context = { store, signer: user.signer, pubkey: user.pubkey, keys };
    const signal = AbortSignal.timeout(QUEUE_TIMEOUT_MS);
    const filters = settingsDocFilters(context, name);
    const { answered, events, isComplete } = await queryAccountRelays(pool, relays, filters, signal, {
      timeoutMs: READ_TIMEOUT_MS,
    });
    if (answered.length === 0) throw new Error('No account relay answered the settings read');
    const editions = await openSettingsDocEditions(context, name, events);
    if (!editions) throw new Error(translate(SETTINGS_UNREADABLE, { name }));
    const [newest] = editions;

    const patch = await change(
      editions,
      events.some((event) => isLargeEvent(event)),
    );
    if (!patch) {
      // The live subscription may not have delivered them yet, and the caller reads them from the store next.
      await Promise.all(events.map((event) => store.event(event)));
      return undefined;
    }
    const doc = mergeSettingsDoc(name, newest?.doc ?? {}, patch);
    const createdAt = nextEditionSecs(newest?.event, isComplete, nowSeconds());
    const ancestry = nextAncestry(editions, ancestors?.() ?? []);
    const event = await signSettingsDoc(key, doc, createdAt, ancestry);
    const version = { event, doc };
    noteMissedRelays(user.pubkey, relays, answered);
    await deliverToAccountRelays(pool, store, event, answered, {
      label: `${name} settings`,
      known: editions.map((edition) => edition.event),
      signAt: (secs) => signSettingsDoc(key, doc, secs, [shortId(event.id), ...ancestry]),
      beforePublish: () => onSigned?.(version),
      // An earlier edition may still be waiting for relays that weren't read now.
      inheritPendingTargets: false,
    });
    return version;
  });
}

export async function signSettingsDoc(
  { d, pubkey, signer }: SettingsDocKey,
  doc: SettingsDoc,
  createdAtSecs: number,
  ancestry: readonly string[],
): Promise<NostrEvent> {
  const complete: SettingsDoc = { ...doc, builtOn: { at: createdAtSecs, ids: ancestry } };
  if (!signer.nip44) throw new Error('No settings root');
  return signer.signEvent({
    kind: APP_DATA_KIND,
    content: await signer.nip44.encrypt(pubkey, JSON.stringify(complete)),
    tags: [['d', d]],
    created_at: createdAtSecs,
  });
}
