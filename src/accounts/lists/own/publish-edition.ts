import { nowSeconds } from '#src/core/clock.ts';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import { madeChangeName } from '#src/core/names/kv-prefixes.ts';
import { isDateRefused, publishEvent } from '#src/core/publish/publish-event.ts';
import { deleteFolded, readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { randomId } from '../../signers/random-id.ts';
import { nextEditionDates } from './editions.ts';
import type { ListTag } from './list-tags.ts';
import {
  type Change,
  changeBetween,
  isOver,
  joinChanges,
  type ListTags,
  type MadeChange,
  stillIn,
  withMark,
} from './made-change.ts';
import { openPrivateTags } from './private-tags.ts';
import { PROFILE_KIND, profileTags } from './profile-tags.ts';
import type { ListAccess, ListReading } from './read-list.ts';

export interface ListEdition {
  readonly tags: readonly (readonly string[])[];
  readonly content: string;
  /** What the content holds. Writers that leave the private part as it is need not know. */
  readonly privateTags?: readonly ListTag[];
  /** The change must not get lost either when another device writes the list at the same moment. */
  readonly outlastsOthers?: boolean;
}

type Keep = (event: NostrEvent) => void | Promise<void>;

const MARK_CHARS = 8;

/**
 * Publishes what was made from the newest edition of this reading. `keep` hears of it once it can't be lost any more.
 * Where a relay was silent, the change is remembered until that relay has been heard; one that outlasts others, for a
 * moment in any case.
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
  const before = last && !isOver(last, nowSeconds()) ? last : undefined;
  const change = await changeMade(access, newest, edition, before);
  const made = change && {
    ...change,
    base: before && !isComplete ? before.base : newest && { id: newest.id, created_at: newest.created_at },
    mark: randomId().slice(0, MARK_CHARS),
    formerMarks: before && [...(before.formerMarks ?? []), before.mark],
    madeSecs: nowSeconds(),
    isSeen: isComplete,
  };
  const tags = withMark(edition.tags, newest, made?.mark, made && last?.mark);
  const publishing = publishMarked(access, kind, reading, { ...edition, tags }, async (event) => {
    await Promise.all([keep(event), made && writeMadeChange(access, kind, made)]);
  });
  return publishing.catch(async (error: unknown) => {
    // Another device may write before this edition has left.
    if (made && isPublishQueuedError(error)) await writeMadeChange(access, kind, { ...made, isSeen: false });
    throw error;
  });
}

/** The same for an edition that only makes known changes again. */
export async function publishMarked(
  access: ListAccess,
  kind: number,
  { newest, isComplete, answered }: ListReading,
  { tags, content }: ListEdition,
  keep: Keep,
): Promise<NostrEvent> {
  const dates = nextEditionDates(newest, isComplete, nowSeconds());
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
      if (index === dates.length - 1 || !isDateRefused(error)) throw error;
    } finally {
      await keeping;
    }
  }
  throw new Error('An edition needs a date');
}

/** Both parts of an edition; nothing when the private one can't be read. */
export async function openList({ user }: ListAccess, event: Rumor | undefined): Promise<ListTags | undefined> {
  if (event?.kind === PROFILE_KIND) return { publicTags: event.tags, privateTags: profileTags(event.content) };
  const part = await openPrivateTags(event, user.signer, 'own list');
  return part?.isList ? { publicTags: event?.tags ?? [], privateTags: part.tags } : undefined;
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
