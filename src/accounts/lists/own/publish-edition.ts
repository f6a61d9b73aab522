import { nowSeconds } from '#src/core/clock.ts';
import { isPublishQueuedError, isTooLargeError, type TooLargeError } from '#src/core/contracts/errors.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import { madeChangeName } from '#src/core/names/kv-prefixes.ts';
import { isLargeEvent } from '#src/core/publish/large-event.ts';
import { readOutboxRecord } from '#src/core/publish/outbox.ts';
import { isDateRefused, publishEvent } from '#src/core/publish/publish-event.ts';
import { deleteFolded, readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { randomId } from '../../signers/random-id.ts';
import { FOLLOW_LIST_KIND } from '../follows/follow-list.ts';
import { forgetLongFollowList, keepLongFollowList, readLongFollowList } from '../follows/long-follow-list.ts';
import { deliverDatedNow, redatingBy } from './deliver-dated-now.ts';
import { type Edition, nextEditionDates } from './editions.ts';
import { type ListTag, valuesOf } from './list-tags.ts';
import {
  type Change,
  changeBetween,
  hasReachedAll,
  joinChanges,
  type ListTags,
  type MadeChange,
  stillIn,
  withMark,
} from './made-change.ts';
import { openPrivateTags } from './private-tags.ts';
import { sealPrivateTags } from './seal-private-tags.ts';
import { PROFILE_KIND, profileContent, profileTags } from './profile-tags.ts';
import { queryAccountRelays } from './query-account-relays.ts';
import type { ListAccess, ListReading } from './read-list.ts';

export interface ListEdition {
  readonly tags: readonly (readonly string[])[];
  readonly content: string;
  /** The tags in the content. Not needed if the private part doesn't change. */
  readonly privateTags?: readonly ListTag[];
  /** Always add a mark. Then a change that another device undoes right away isn't applied again. */
  readonly isMarked?: boolean;
}

type Keep = (event: NostrEvent) => void | Promise<void>;

const NO_NIP44 = { id: 'useUserGroupList.noNip44', defaultMessage: "Your way of signing in can't encrypt this list" };
const MARK_CHARS = 8;

/**
 * Publishes an edition based on the newest one in this reading. `keep` is called once the edition is safely stored. The
 * change is remembered for a moment, in case another device is writing too, or until every relay has answered.
 */
export async function publishEdition(
  access: ListAccess,
  kind: number,
  reading: ListReading,
  edition: ListEdition,
  keep: Keep,
): Promise<NostrEvent> {
  const { newest, isComplete } = reading;
  const last = await readMadeChange(access, kind);
  const before = last && !hasReachedAll(last, nowSeconds()) ? last : undefined;
  const change = await changeMade(access, newest, edition, before);
  const mark = change && (!isComplete || edition.isMarked) ? randomId().slice(0, MARK_CHARS) : undefined;
  const remember = async (event: NostrEvent, isUnsent = false) => {
    if (!change) return;
    const base = before && !isComplete ? before.base : newest;
    const made = { ...change, madeSecs: nowSeconds(), isSeen: isComplete, isUnsent };
    const formerMarks = [...(before?.formerMarks ?? []), ...(before?.mark ? [before.mark] : [])];
    await writeMadeChange(
      access,
      kind,
      mark ? { ...made, mark, formerMarks, base: base && versionOf(base) } : { ...made, base: versionOf(event) },
    );
  };
  const tags = withMark(edition.tags, newest, mark, change && last?.mark);
  try {
    return await publishMarked(access, kind, reading, { ...edition, tags }, async (event) => {
      await Promise.all([keep(event), remember(event)]);
    });
  } catch (error) {
    // Another device may write before this edition is sent.
    if (isPublishQueuedError(error) && (await isUntaken(error.event))) await remember(error.event, true);
    const isShorter = newest && edition.tags.length < newest.tags.length;
    const event = isShorter ? await keepTooLong(access, reading, error) : undefined;
    if (!event) throw error;
    await Promise.all([keep(event), remember(event, true)]);
    return event;
  }
}

/** Resolves to the follow list that relays refuse because of its length, once the device has it. */
export async function keepTooLong(
  { eventStore }: ListAccess,
  { answered }: ListReading,
  error: unknown,
): Promise<NostrEvent | undefined> {
  const event = isTooLargeError(error) ? error.event : undefined;
  if (event?.kind !== FOLLOW_LIST_KIND) return undefined;
  await (await eventStore).event(event);
  await keepLongFollowList(event, answered);
  return event;
}

/** The same for an edition that only applies known changes again. */
export async function publishMarked(
  access: ListAccess,
  kind: number,
  reading: ListReading,
  edition: ListEdition,
  keep: Keep,
): Promise<NostrEvent> {
  const publishing = publishDated(access, kind, reading, edition, keep);
  if (kind !== FOLLOW_LIST_KIND) return publishing;
  try {
    const event = await publishing;
    await forgetLongFollowList(event.pubkey);
    return event;
  } catch (error) {
    if (!isPublishQueuedError(error)) throw error;
    const { event } = error;
    if (!(await isUntaken(event))) await forgetLongFollowList(event.pubkey);
    // The relays were busy, and may still refuse it because of its length.
    else if (isLargeEvent(event) || (await readLongFollowList(event.pubkey))) {
      await keepLongFollowList(event, reading.answered);
    }
    throw error;
  }
}

async function publishDated(
  access: ListAccess,
  kind: number,
  { newest, editions, isComplete, answered }: ListReading,
  { tags, content }: ListEdition,
  keep: Keep,
): Promise<NostrEvent> {
  const dates = nextEditionDates(newest, isComplete, nowSeconds());
  let tooLarge: TooLargeError | undefined;
  for (const [index, created_at] of dates.entries()) {
    let keeping: Promise<void> | undefined;
    const keepOnce = (event: NostrEvent) => (keeping ??= Promise.resolve(keep(event)));
    try {
      const event = await publishEvent(access, {
        kind,
        tags,
        content,
        created_at,
        ...(newest && { prev: newest }),
        relays: answered,
        inheritPendingTargets: false,
        onQueued: (queued) => void keepOnce(queued),
      });
      await keepOnce(event);
      return event;
    } catch (error) {
      if (!isDateRefused(error)) throw error;
      // The earliest date lets a newer edition on a silent relay win.
      if (isTooLargeError(error)) tooLarge ??= error;
      if (index < dates.length - 1) continue;
      // A large edition that is refused for its date counts as too large, and hasn't been stored.
      const isStored = isPublishQueuedError(error);
      const event = isStored || isTooLargeError(error) ? error.event : undefined;
      if (!event) throw tooLarge ?? error;
      const isNowhere = isComplete && (!isStored || (await isUntaken(event)));
      const redating = { ...redatingBy(access.user, event), known: editions };
      const dated = await deliverDatedNow(access.nostr, event, answered, redating);
      if (!dated) throw isStored ? error : (tooLarge ?? error);
      const store = await access.eventStore;
      if (!isNowhere || (await isAheadOnRelays(access, dated))) {
        if (!isStored) await Promise.all([store.event(event), keepOnce(event)]);
        return event;
      }
      // Only this device has editions dated ahead. They would hide what other devices write from now on.
      await keeping;
      const ahead = editions.filter((edition) => edition.created_at > dated.created_at);
      await store.remove([{ ids: [event, ...ahead].map(({ id }) => id) }]);
      await store.event(dated);
      await keep(dated);
      return dated;
    } finally {
      await keeping;
    }
  }
  throw new Error('An edition needs a date');
}

async function isAheadOnRelays({ nostr, relays }: ListAccess, { created_at, kind, pubkey }: NostrEvent) {
  const filters = [{ kinds: [kind], authors: [pubkey], limit: 1 }];
  const { events, isComplete } = await queryAccountRelays(nostr, relays, filters, AbortSignal.timeout(8_000));
  return !isComplete || events.some((event) => event.created_at > created_at);
}

/** Whether a queued event isn't on any relay yet. */
export const isUntaken = async ({ id }: NostrEvent): Promise<boolean> => (await readOutboxRecord(id)) !== undefined;

export const versionOf = ({ id, created_at }: Edition): Edition => ({ id, created_at });

/** Both parts of an edition; undefined when the private one can't be read. */
export async function openList({ user }: ListAccess, event: Rumor | undefined): Promise<ListTags | undefined> {
  if (event?.kind === PROFILE_KIND) return { publicTags: event.tags, privateTags: profileTags(event.content) };
  if (event?.kind === FOLLOW_LIST_KIND) {
    // Its content isn't encrypted: old apps store relays there.
    return { publicTags: event.tags, privateTags: event.content ? [['content', event.content]] : [] };
  }
  const part = await openPrivateTags(event, user.signer, 'own list');
  return part?.isList ? { publicTags: event?.tags ?? [], privateTags: part.tags } : undefined;
}

/** The content of an edition that is based on `newest` and has these private tags. */
export async function sealList(
  { user }: ListAccess,
  kind: number,
  newest: Rumor | undefined,
  privateTags: readonly ListTag[],
): Promise<string> {
  if (kind === PROFILE_KIND) return profileContent(privateTags);
  if (kind === FOLLOW_LIST_KIND) return valuesOf(privateTags, 'content')[0] ?? '';
  const hasContent = privateTags.length > 0 || Boolean(newest?.content);
  return hasContent ? sealPrivateTags(privateTags, user, NO_NIP44, newest?.content) : '';
}

export const readMadeChange = ({ user }: ListAccess, kind: number): Promise<MadeChange | undefined> =>
  readFolded<MadeChange>(madeChangeName(user.pubkey, kind));

export const writeMadeChange = ({ user }: ListAccess, kind: number, made: MadeChange): Promise<void> =>
  writeFolded(madeChangeName(user.pubkey, kind), made);

export const forgetMadeChange = ({ user }: ListAccess, kind: number): Promise<void> =>
  deleteFolded(madeChangeName(user.pubkey, kind));

async function changeMade(
  access: ListAccess,
  newest: Rumor | undefined,
  { tags, privateTags }: ListEdition,
  before: MadeChange | undefined,
): Promise<Change | undefined> {
  const opened = privateTags ? await openList(access, newest) : undefined;
  const old = { publicTags: newest?.tags ?? [], privateTags: opened?.privateTags ?? [] };
  const change = changeBetween(old, { publicTags: tags, privateTags: privateTags ?? [] });
  return change && before ? joinChanges(before.isSeen ? stillIn(old, before) : before, change) : change;
}
