// Synchronises the list of conversations between an account's devices.
import { BoundedMap } from '#src/core/bounded-map.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { Cipher } from '#src/core/contracts/signer.ts';
import { settingsDocLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';
import { nextEditionSecs } from '#src/accounts/lists/own/editions.ts';
import { noteMissedRelays } from '#src/accounts/lists/own/missed-relays.ts';
import { queryAccountRelays } from '#src/accounts/lists/own/query-account-relays.ts';
import { deliverToAccountRelays } from '#src/accounts/settings/documents/deliver-to-account-relays.ts';
import type { SettingsDocAccess } from '#src/accounts/settings/documents/write-settings-doc.ts';
import { allKeyrings, type SettingsDocKey, type SettingsKeys } from '#src/accounts/settings/keys/settings-keyring.ts';
import { APP_DATA_KIND, dTagOf } from '#src/accounts/settings/keys/settings-root.ts';
import {
  buildDmIndexBucket,
  type DmIndexBucketDoc,
  dmIndexFilter,
  legacyDmIndexDTag,
  MAX_CONTENT_LENGTH,
  parseDmIndexBucket,
  parseLegacyDmIndexDocument,
  selectLegacyDmIndexEvents,
} from './index-documents.ts';
import type { DmIndexEntry } from './index-entries.ts';
import { isSame, mergeDmConversationIndex, readDmIndexBuckets } from './merged-index.ts';

type Records = readonly DmIndexEntry[];

const READ_TIMEOUT_MS = 8_000;
const MAX_EDITIONS = 16;
const LABEL = 'DM conversation index';

/** The newest document of a bucket. Without `doc` it can't be read, and must not be overwritten. */
interface Head {
  readonly event: Rumor;
  readonly doc?: DmIndexBucketDoc | undefined;
}

interface DmIndexDocuments {
  readonly sets: readonly Records[];
  /** By bucket, for the current settings root only. */
  readonly heads: ReadonlyMap<number, Head>;
  /** Whether a document's newest edition can't be decrypted, so that `sets` may lack conversations. */
  readonly isUnreadable: boolean;
}

/**
 * Reads the documents from the account's relays and updates outdated ones. Rejects when a document could not be
 * delivered.
 */
export const syncDmIndex = (access: SettingsDocAccess): Promise<void> =>
  withTabLock(settingsDocLock(access.user.pubkey, 'dm-conversations'), async () => {
    const { keys, pool, relays, store, user } = access;
    const filters = filtersFor(user.pubkey, keys);
    const signal = AbortSignal.timeout(READ_TIMEOUT_MS);
    const { answered, events, isComplete } = await queryAccountRelays(pool, relays, filters, signal);
    if (answered.length === 0) throw new Error('No self-state relay completed the DM index pull');
    const stored = await store.query(filters).catch(() => []);
    const { heads, sets } = await readDmConversationIndex([...events, ...stored], access);
    await mergeDmConversationIndex(user.pubkey, sets);

    const failures: unknown[] = [];
    for (const doc of changedBuckets(await readDmIndexBuckets(user.pubkey), heads)) {
      const key = keys.keyring?.dmConversations[doc.bucket];
      if (!key) return;
      noteMissedRelays(user.pubkey, relays, answered);
      const createdAt = nextEditionSecs(heads.get(doc.bucket)?.event, isComplete, nowSeconds());
      const signAt = (secs: number) => signBucket(key, doc, secs);
      const event = await signAt(createdAt);
      const sending = deliverToAccountRelays(pool, store, event, answered, {
        label: LABEL,
        known: [...events, ...stored],
        signAt,
        inheritPendingTargets: false,
      });
      // The outbox retries queued events.
      await sending.catch((error: unknown) => isPublishQueuedError(error) || failures.push(error));
    }
    if (failures.length > 0) throw failures[0] as Error;
  });

const changedBuckets = (docs: readonly DmIndexBucketDoc[], heads: DmIndexDocuments['heads']): DmIndexBucketDoc[] =>
  docs.filter(({ bucket, records }) => {
    const head = heads.get(bucket);
    return (
      records.length > 0 &&
      (!head || (head.doc && !isSame(records, buildDmIndexBucket(bucket, head.doc.records).records)))
    );
  });

async function signBucket({ d, pubkey, signer }: SettingsDocKey, doc: DmIndexBucketDoc, createdAt: number) {
  if (!signer.nip44) throw new Error('No settings root to write the DM conversation index under');
  const content = await signer.nip44.encrypt(pubkey, JSON.stringify(doc));
  return signer.signEvent({ kind: APP_DATA_KIND, content, tags: [['d', d]], created_at: createdAt });
}

function filtersFor(pubkey: string, keys: SettingsKeys): NostrFilter[] {
  const authors = allKeyrings(keys).flatMap(({ dmConversations }) => dmConversations.map((key) => key.pubkey));
  const current = { kinds: [APP_DATA_KIND], authors, limit: 4 * authors.length };
  return [...(authors.length > 0 ? [current] : []), dmIndexFilter(pubkey)];
}

/** Events from relays must already be verified. */
export async function readDmConversationIndex(
  events: readonly Rumor[],
  { keys, user }: Pick<SettingsDocAccess, 'keys' | 'user'>,
): Promise<DmIndexDocuments> {
  const sets: Records[] = [];
  const heads = new Map<number, Head>();
  let isUnreadable = false;
  for (const keyring of allKeyrings(keys)) {
    for (const [bucket, key] of keyring.dmConversations.entries()) {
      const parse = (json: string) => parseDmIndexBucket(json, bucket);
      const editions = editionsOf(events, key);
      const docs = await Promise.all(editions.map((event) => openOnce(event, key.signer.nip44, parse)));
      sets.push(...docs.flatMap((doc) => (doc ? [doc.records] : [])));
      isUnreadable ||= docs.length > 0 && !docs[0];
      if (keyring === keys.keyring && editions[0]) heads.set(bucket, { event: editions[0], doc: docs[0] });
    }
  }
  for (const editions of selectLegacyDmIndexEvents(events, user.pubkey)) {
    for (const event of editions) {
      const doc = await openOnce(event, user.signer.nip44, parseLegacyDmIndexDocument);
      if (doc && legacyDmIndexDTag(doc) === dTagOf(event)) sets.push(doc.records);
      isUnreadable ||= event === editions[0] && !doc;
    }
  }
  return { sets, heads, isUnreadable };
}

const editionsOf = (events: readonly Rumor[], { d, pubkey }: SettingsDocKey): Rumor[] => {
  const own = events.filter(
    (event) => event.pubkey === pubkey && dTagOf(event) === d && event.content.length <= MAX_CONTENT_LENGTH,
  );
  return [...new Map(own.map((event) => [event.id, event])).values()].toSorted(newerFirst).slice(0, MAX_EDITIONS);
};

/** Decrypted documents by event id. Events never change, and some need a request to the account's signer. */
const opened = new BoundedMap<string, Promise<unknown>>(256);

function openOnce<Doc>(
  { content, id, pubkey }: Rumor,
  cipher: Cipher | undefined,
  parse: (json: string) => Doc | undefined,
): Promise<Doc | undefined> {
  const open = async () => {
    try {
      const json = await cipher?.decrypt(pubkey, content);
      return json === undefined ? undefined : parse(json);
    } catch {
      opened.delete(id); // The signer may only be temporarily unavailable.
      return undefined;
    }
  };
  return opened.recall(id, open) as Promise<Doc | undefined>;
}
