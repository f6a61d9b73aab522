// Copies an account's setup to relays: its profile, lists and settings with their signatures, and its list of
// communities. A newer version on a relay is never replaced by an older one.
import type { QueryClient } from '@tanstack/react-query';
import { nowSeconds } from '#src/core/clock.ts';
import type { AppContextValue } from '#src/core/config/app-context.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { accountListLock } from '#src/core/names/locks.ts';
import { hasSignature } from '#src/core/publish/outbox-record.ts';
import { deleteOutboxRecord, enqueueOutbox, passOnOutboxRecord, signedCopyForRetry } from '#src/core/publish/outbox.ts';
import { isDateRefused } from '#src/core/publish/publish-event.ts';
import { publishTimeoutFor } from '#src/core/publish/publish-timeout.ts';
import { resultOf, sendToEach } from '#src/core/publish/publish-to-relay-set.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { isTooLarge } from '#src/core/publish/too-large.ts';
import { RELAY_LIST_KIND } from '#src/core/relay/relay-list.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { FOLLOW_LIST_KIND } from '#src/accounts/lists/follows/follow-list.ts';
import {
  forgetLongFollowList,
  keepLongFollowList,
  longFollowListText,
  readLongFollowList,
} from '#src/accounts/lists/follows/long-follow-list.ts';
import { refusedBlockLists } from '#src/accounts/lists/mutes/refused-block-lists.ts';
import { deliverDatedNow, redatingBy } from '#src/accounts/lists/own/deliver-dated-now.ts';
import { nextEditionSecs, pickNewestReplaceable } from '#src/accounts/lists/own/editions.ts';
import type { SettingsDocAccess } from '#src/accounts/settings/documents/write-settings-doc.ts';
import { allKeyrings, settingsKeyForEvent } from '#src/accounts/settings/keys/settings-keyring.ts';
import { APP_DATA_KIND, isSettingsRoot } from '#src/accounts/settings/keys/settings-root.ts';
import { selfStateFilters } from '#src/accounts/settings/live/self-state.ts';
import { type CommunityListCopy, copyCommunityList } from '#src/community/sync/list/copy-community-list.ts';
import { wholeListFilter } from '#src/community/sync/list/list-access.ts';
import { queryEachRelay } from '#src/core/relay/query-each-relay.ts';
import { type MissingRecord, newestRecords, planPortableCopy } from './plan-portable-copy.ts';

const MESSAGES = messageDescriptorMap({
  differentAccount: {
    id: 'usePublishPortableSetup.differentAccount',
    defaultMessage: 'The signer returned a different account',
  },
  noDestination: {
    id: 'usePublishPortableSetup.noDestination',
    defaultMessage: 'No portable-state destination is available',
  },
  noRelayAccepted: {
    id: 'usePublishPortableSetup.noRelayAccepted',
    defaultMessage: 'No relay accepted setup record kind {kind}',
  },
});

/** An account with its settings on this device. `relays` hold its own lists and settings. */
export interface SetupAccess extends SettingsDocAccess {
  readonly relays: readonly RelayUrl[];
  readonly queryClient: QueryClient;
  readonly settings: Pick<AppContextValue, 'getConfig' | 'updateConfig'>;
}

export interface SetupCopy {
  /** The current versions of the profile, lists and settings. */
  readonly records: readonly NostrEvent[];
  /** Includes the parts of the community list. */
  readonly count: number;
  /** The records that the targets lacked before this copy. */
  readonly missing: readonly MissingRecord[];
  readonly communities: CommunityListCopy;
  /** The records that targets haven't accepted. They are sent again later. */
  readonly refused: readonly MissingRecord[];
  /** The relays that have returned their records. */
  readonly answered: readonly RelayUrl[];
}

/**
 * Reads the setup from all possible relays, and sends each target the records that it lacks. `found` contains records
 * that the caller has from other relays. Rejects with a message for the user when no target accepts a record. Relays that
 * are too small for a record needn't have it if one of the `keepers` does.
 */
export async function copySetup(
  access: SetupAccess,
  targets: readonly RelayUrl[],
  found: readonly NostrEvent[] = [],
  keepers: readonly RelayUrl[] = [...access.relays, ...targets],
): Promise<SetupCopy> {
  const { keys, pool, relays, store, user } = access;
  if (targets.length === 0) throw new Error(translate(MESSAGES.noDestination));
  const filters = selfStateFilters(user.pubkey, keys);
  const [stored, { answered, events, eventsByRelay, failed }, communities] = await Promise.all([
    store.query(filters).catch(() => []),
    queryEachRelay(pool, [...relays, ...targets], filters),
    copyCommunities(access, targets),
  ]);
  const refusedLists = await refusedBlockLists(stored, events);
  const own = stored.filter((event) => !refusedLists.includes(event));
  const newest = newestRecords<Rumor>([...events, ...found, ...own], user.pubkey, keys);
  const records: NostrEvent[] = [];
  for (const event of newest) records.push(...(await signedRecord(access, event, failed.length === 0)));

  const lacking = planPortableCopy(records, eventsByRelay, targets);
  const sent = await Promise.all(lacking.map((record) => sendRecord(access, record, eventsByRelay, keepers)));
  const lost = sent.find(({ refusing }) => refusing.length === targets.length);
  if (lost) throw new Error(await describeLost(lost));
  return {
    records,
    count: records.length + communities.fragments.length,
    missing: sent.flatMap(({ event, needing }) => recordFor(needing, event)),
    communities,
    refused: sent.flatMap(({ event, refusing }) => recordFor(refusing, event)),
    answered,
  };
}

interface SentRecord {
  readonly event: NostrEvent;
  /** The relays that lacked it. Not those that have it with an earlier date, or are too small if a keeper has it. */
  readonly needing: readonly RelayUrl[];
  /** Those that still lack it. */
  readonly refusing: readonly RelayUrl[];
  readonly isTooLong: boolean;
}

async function sendRecord(
  access: SetupAccess,
  { event, relays }: MissingRecord,
  held: ReadonlyMap<RelayUrl, readonly NostrEvent[]>,
  keepers: readonly RelayUrl[],
): Promise<SentRecord> {
  const { pool, user } = access;
  await enqueueOutbox(event, undefined, relays).catch(() => {}); // The record is also sent directly.
  // Doesn't wait for relays that have just failed to answer.
  const present = relays.filter((url) => held.has(url));
  const timeoutMs = publishTimeoutFor(user.method);
  const answers = sendToEach(pool, event, present, timeoutMs);
  const { accepted, errors, rejected } = await resultOf(answers);
  const tooSmall = rejected.filter((relay, at) => isTooLarge(pool, event, { relay }, errors[at]));
  const holders = [...accepted, ...[...held.keys()].filter((url) => held.get(url)?.some(({ id }) => id === event.id))];
  // If another relay has it, it isn't lost with this device, even if none of the targets accepts it now.
  if (holders.length > 0) {
    const answersOfAll = new Map(relays.map((url) => [url, answers.get(url)]));
    await passOnOutboxRecord(event.id, answersOfAll, pool.writeRelays).catch(() => {});
  }
  const isTooLong = present.length > 0 && tooSmall.length === present.length;
  // The outbox would report it as lost.
  if (isTooLong && (event.kind === FOLLOW_LIST_KIND || present.length === relays.length)) {
    await deleteOutboxRecord(event.id);
  }
  if (event.kind === FOLLOW_LIST_KIND) {
    const kept = await readLongFollowList(event.pubkey);
    // A shorter list from another device doesn't replace it.
    if (holders.length > 0 && kept?.id === event.id) await forgetLongFollowList(event.pubkey);
    else if (holders.length === 0 && isTooLong) await keepLongFollowList(event, relays);
  }
  const isKept = holders.some((url) => keepers.includes(url));
  const early = rejected.filter((_, at) => isDateRefused(errors[at]));
  const redated = await deliverRedated(access, event, early, held, isKept);
  const spared = isKept ? [...redated, ...tooSmall] : redated;
  const needing = relays.filter((url) => !spared.includes(url));
  const refusing = needing.filter((url) => !accepted.includes(url));
  return { event, needing, refusing, isTooLong };
}

/**
 * For relays that have refused a list because it is dated ahead. Resolves to those that now have it with an earlier date.
 */
async function deliverRedated(
  { pool, user }: SetupAccess,
  event: NostrEvent,
  refusing: readonly RelayUrl[],
  held: ReadonlyMap<RelayUrl, readonly NostrEvent[]>,
  isKept: boolean,
): Promise<readonly RelayUrl[]> {
  // Devices identify editions of relay lists and settings, and would take another one for a change.
  if ([RELAY_LIST_KIND, APP_DATA_KIND].includes(event.kind)) return [];
  const editionOn = (url: RelayUrl) => pickNewestReplaceable(held.get(url) ?? [], event.pubkey, event.kind);
  const lacking = refusing.filter((url) => !isSameList(editionOn(url), event));
  const holding = refusing.filter((url) => !lacking.includes(url));
  // Without a keeper, other devices may have changed an edition with an earlier date, which this would replace.
  if (lacking.length === 0 || !isKept) return holding;
  const known = lacking.flatMap((url) => editionOn(url) ?? []);
  const dated = await deliverDatedNow(pool, event, lacking, { ...redatingBy(user, event), known });
  return dated ? refusing : holding;
}

function isSameList(a: NostrEvent | undefined, b: NostrEvent): boolean {
  // The proof of work (NIP-13) depends on the date.
  const tagsOf = ({ tags }: NostrEvent) => JSON.stringify(tags.filter(([name]) => name !== 'nonce'));
  return a?.content === b.content && tagsOf(a) === tagsOf(b);
}

const recordFor = (relays: readonly RelayUrl[], event: NostrEvent): MissingRecord[] =>
  relays.length > 0 ? [{ event, relays }] : [];

const describeLost = async ({ event, isTooLong, refusing }: SentRecord): Promise<string> =>
  isTooLong && event.kind === FOLLOW_LIST_KIND
    ? longFollowListText(event, refusing)
    : translate(MESSAGES.noRelayAccepted, { kind: String(event.kind) });

/** Copies only the list of communities, including what the device has stored of it. */
export async function copyCommunities(access: SetupAccess, targets: readonly RelayUrl[]): Promise<CommunityListCopy> {
  const localEvents = await access.store.query([wholeListFilter(access.user.pubkey)]).catch(() => []);
  return copyCommunityList({ ...access, localEvents }, targets);
}

/**
 * The device stores no signatures. If only the device still has the current version, it is signed again, with a date
 * that lets a newer version on a silent relay win. Old formats aren't worth a request to the signer.
 */
async function signedRecord(
  { keys, store, user }: SetupAccess,
  event: Rumor,
  isComplete: boolean,
): Promise<readonly NostrEvent[]> {
  if (hasSignature(event)) return [event as NostrEvent];
  const kept = await signedCopyForRetry(event).catch(() => readLongFollowList(event.pubkey));
  if (kept?.id === event.id) return [kept];
  const { content, kind, pubkey, tags } = event;
  const isOwn = pubkey === user.pubkey;
  if (isOwn && kind === APP_DATA_KIND && !isSettingsRoot(event)) return [];
  // With a new signature, it would look like a change from another device.
  if (kind === RELAY_LIST_KIND) return [];
  const signer = isOwn ? user.signer : settingsKeyForEvent(allKeyrings(keys), event)?.signer;
  if (!signer) return [];
  // If the user changed the list at the same time, both editions would get the same date.
  return withTabLock(accountListLock(pubkey, kind), async () => {
    const present = newestRecords(await store.query([{ authors: [pubkey], kinds: [kind] }]), user.pubkey, keys);
    if (!present.some(({ id }) => id === event.id)) return [];
    const created_at = nextEditionSecs(event, isComplete, nowSeconds());
    const signed = await signer.signEvent({ kind, content, tags: tags.map((tag) => [...tag]), created_at });
    if (signed.pubkey !== pubkey) throw new Error(translate(MESSAGES.differentAccount));
    await store.event(signed);
    return [signed];
  });
}
