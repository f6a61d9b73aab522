import { nowSeconds } from '#src/core/clock.ts';
import { isPublishQueuedError, isTooLargeError } from '#src/core/contracts/errors.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import {
  addMissing,
  type CatchUp,
  changeBetween,
  hasReachedAll,
  isStillAtRisk,
  lackingIn,
  type ListTags,
  type MadeChange,
  makeChange,
  planCatchUp,
  withMark,
} from './made-change.ts';
import { FOLLOW_LIST_KIND } from '../follows/follow-list.ts';
import { readLongFollowList } from '../follows/long-follow-list.ts';
import {
  forgetMadeChange,
  isUntaken,
  keepTooLong,
  openList,
  publishMarked,
  readMadeChange,
  sealList,
  versionOf,
  writeMadeChange,
} from './publish-edition.ts';
import type { ListAccess, ListReading } from './read-list.ts';

/**
 * Merges the changes made on this device with editions that were made without them. Resolves to the resulting reading,
 * or to the same one when there was nothing to do.
 */
export async function catchUpList(access: ListAccess, kind: number, reading: ListReading): Promise<ListReading> {
  const made = reading.isStored ? await readMadeChange(access, kind) : undefined;
  if (!made || hasReachedAll(made, nowSeconds())) return reading;
  const plan = planCatchUp(made, reading.editions);
  const published = plan && (await publishCaughtUp(access, kind, reading, made, plan));
  if (plan && !published) return reading;

  const event = published?.event;
  const newest = event ?? reading.newest;
  const isUnsent = published?.isUnsent ?? made.isUnsent ?? false;
  const isSettled = newest && !made.isSeen && !isUnsent && (reading.isComplete || !isStillAtRisk(made, newest));
  const seen = plan?.type === 'add-missing' ? plan.older : plan && (made.mark ? reading.newest : event);
  if (isSettled) {
    // From now on, only a device that had already read the list can still write it without the change.
    const settled = { isSeen: true, isUnsent, madeSecs: nowSeconds(), base: versionOf(newest) };
    await writeMadeChange(access, kind, { ...made, ...settled });
  } else if (seen) await writeMadeChange(access, kind, { ...made, isUnsent, base: versionOf(seen) });
  return event ? { ...reading, newest: event, editions: [event, ...reading.editions] } : reading;
}

interface CaughtUp {
  readonly event: NostrEvent;
  readonly isUnsent: boolean;
}

/** `undefined` when a private part can't be read: then everything stays as it is until the next attempt. */
async function publishCaughtUp(
  access: ListAccess,
  kind: number,
  reading: ListReading,
  made: MadeChange,
  plan: CatchUp<Rumor>,
): Promise<CaughtUp | undefined> {
  const { newest } = reading;
  const list = await openList(access, newest);
  const older = plan.type === 'add-missing' ? await openList(access, plan.older) : list;
  if (!list || !older) return undefined;
  const long = made.isUnsent && kind === FOLLOW_LIST_KIND ? await readLongFollowList(access.user.pubkey) : undefined;
  const next = plan.type === 'add-missing' ? addMissing(list, older, made) : makeAgain(list, made, long);
  if (!next) return undefined;
  const edition = {
    tags: withMark(next.publicTags, newest, made.mark),
    content: await sealList(access, kind, newest, next.privateTags),
  };
  try {
    return { event: await publishMarked(access, kind, reading, edition, () => {}), isUnsent: false };
  } catch (error) {
    const kept = long && (await keepTooLong(access, reading, error));
    if (kept) return { event: kept, isUnsent: true };
    if (isTooLargeError(error)) {
      // The list would refuse all further changes as well.
      await forgetMadeChange(access, kind);
      return undefined;
    }
    if (isPublishQueuedError(error)) return { event: error.event, isUnsent: await isUntaken(error.event) };
    throw error;
  }
}

/**
 * `undefined` when the list already has the change. With a mark it is written anyway, because other devices need the
 * mark. `long`: a follow list that no other device could read.
 */
function makeAgain(list: ListTags, made: MadeChange, long?: NostrEvent): ListTags | undefined {
  const next = makeChange(list, made.mark ? made : lackingIn(list, made));
  if (long) return addMissing(next, { publicTags: long.tags, privateTags: [] }, made);
  return made.mark || changeBetween(list, next) ? next : undefined;
}
