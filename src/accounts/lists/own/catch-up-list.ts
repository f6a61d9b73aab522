import { nowSeconds } from '#src/core/clock.ts';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import {
  addMissing,
  type CatchUp,
  isOver,
  isStillAtRisk,
  type MadeChange,
  makeChange,
  planCatchUp,
  withMark,
} from './made-change.ts';
import { sealPrivateTags } from './private-tags.ts';
import { PROFILE_KIND, profileContent } from './profile-tags.ts';
import { forgetMadeChange, openList, publishMarked, readMadeChange, writeMadeChange } from './publish-edition.ts';
import type { ListAccess, ListReading } from './read-list.ts';

const NO_NIP44 = { id: 'useUserGroupList.noNip44', defaultMessage: "Your way of signing in can't encrypt this list" };

/**
 * Puts together what was changed here and the editions that were made without it. Resolves with the reading as it is then:
 * the same one when there was nothing to do.
 */
export async function catchUpList(access: ListAccess, kind: number, reading: ListReading): Promise<ListReading> {
  const made = reading.isStored ? await readMadeChange(access, kind) : undefined;
  if (!made || isOver(made, nowSeconds())) return reading;
  const plan = planCatchUp(made, reading.editions);
  const event = plan && (await publishCaughtUp(access, kind, reading, made, plan));
  if (plan && !event) return reading;

  const newest = event ?? reading.newest;
  const isWhole = reading.isComplete && made.base !== undefined;
  const isSettled = !made.isSeen && (isWhole || (newest && !isStillAtRisk(made, newest)));
  const seen = plan?.type === 'add-missing' ? plan.older : plan && reading.newest;
  if (isSettled) await forgetMadeChange(access, kind);
  else if (seen) await writeMadeChange(access, kind, { ...made, base: { id: seen.id, created_at: seen.created_at } });
  return event ? { ...reading, newest: event, editions: [event, ...reading.editions] } : reading;
}

/** Nothing when a private part can't be read: then all stays as it is, for the next time. */
async function publishCaughtUp(
  access: ListAccess,
  kind: number,
  reading: ListReading,
  made: MadeChange,
  plan: CatchUp<Rumor>,
): Promise<NostrEvent | undefined> {
  const { newest } = reading;
  const list = await openList(access, newest);
  const older = plan.type === 'add-missing' ? await openList(access, plan.older) : list;
  if (!list || !older) return undefined;
  const { publicTags, privateTags } =
    plan.type === 'add-missing' ? addMissing(list, older, made) : makeChange(list, made);
  const seal = async () => {
    if (kind === PROFILE_KIND) return profileContent(privateTags);
    const hasContent = privateTags.length > 0 || Boolean(newest?.content);
    return hasContent ? sealPrivateTags(privateTags, access.user, NO_NIP44) : '';
  };
  const edition = { tags: withMark(publicTags, newest, made.mark), content: await seal() };
  try {
    return await publishMarked(access, kind, reading, edition, () => {});
  } catch (error) {
    if (isPublishQueuedError(error)) return error.event;
    throw error;
  }
}
