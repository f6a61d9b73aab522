import { translate } from '#src/i18n/translate.ts';
import { newestControlState } from '#src/community/admin/community-access.ts';
import { loadGuestbookMembers } from '#src/community/admin/guestbook/guestbook-members.ts';
import { walkGuestbook } from '#src/community/admin/guestbook/walk-guestbook.ts';
import { openDoor } from '#src/community/admin/invites/open-door.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { hasOtherInviteRegistries } from '#src/community/protocol/rules/invite-registries.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import type { RefoundProgress } from '#src/community/sync/rekey/types.ts';
import { withBan } from '#src/community/sync/rekey/key-locks.ts';
import {
  clearReadCutPending,
  latestReadCut,
  noteBanStep,
  noteReadCut,
} from '#src/community/sync/rekey/read-cut-records.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { type EditAccess, readWhole, runEdit } from '#src/community/admin/roles/edits/run-edit.ts';
import { addToBanList, type BanRequest, isBanOwed, readWhoStays } from './ban-members.ts';
import { mayBan, MODERATION_TEXTS, type ModerationAccess } from './moderation-access.ts';
import { stripHiddenRoles } from './take-standing.ts';

export const mayRotateKeys = ({ ownerHex, roster }: ControlState, actor: Pubkey): boolean =>
  hasCommunityPermission(roster, actor, ownerHex, PERMISSIONS.BAN);

export interface KeyChangeRequest extends Pick<BanRequest, 'listing'> {
  readonly onProgress?: (progress: RefoundProgress) => void;
}

/** Changes the community's keys and gives the new ones to all members. */
export async function rotateKeys(
  { community, keys, members, pool, user }: Pick<ModerationAccess, 'community' | 'keys' | 'members' | 'pool' | 'user'>,
  { listing, onProgress }: KeyChangeRequest = {},
): Promise<void> {
  const state = await newestControlState(community).catch(() => undefined);
  if (!state || state.heads.size === 0) throw new Error(translate(MODERATION_TEXTS.stillSyncing));
  if (!mayRotateKeys(state, user.pubkey)) throw new Error(translate(MODERATION_TEXTS.rotateNoPermission));
  if (!(await walkGuestbook(pool, community, listing))) throw new Error(translate(MODERATION_TEXTS.memberListUnread));
  if (!keys.refound) throw new Error(translate(MODERATION_TEXTS.rotateNeedsEncryption));
  // If the user didn't wait for the complete member list, only the members known by now keep access.
  const onlyKeep = listing?.enough?.aborted === true;
  const keep = onlyKeep ? [...new Set([...members, ...(await loadGuestbookMembers(community, state))])] : members;
  await keys.refound({ keep, onlyKeep, exclude: [], onProgress });
}

/**
 * Completes unfinished bans of this device, once no tab is working on one. Resolves to "none" if there is nothing to
 * do, and to "dropped" if the keys stay because others have live invite links.
 */
export const resumeBanRotation = (access: BanEnding): Promise<'none' | 'dropped' | 'finished'> =>
  withBan(access.community, () => endBans(access));

type BanEnding = EditAccess & Pick<ModerationAccess, 'keys'>;

async function endBans(access: BanEnding): Promise<'none' | 'dropped' | 'finished'> {
  const { community, keys, user } = access;
  const { idHex } = community;
  const me = user.pubkey;
  const pending = await latestReadCut(me, idHex);
  if (!pending || !keys.refound) return 'none';
  const known = await newestControlState(community);
  // Members that this device doesn't know would lose access.
  if (!pending.isSettled && !(await readWhoStays(access, known))) return 'none';
  const unlisted = pending.unlisted.filter((target) => mayBan(known, me, target));
  if (unlisted.length > 0) await addToBanList(access, unlisted);

  // Another member may have lifted the ban, and the stored state may be from the last visit.
  const { state } = await readWhole(access);
  const isUnbanned = (target: Pubkey) => !state.banned.has(target) && !pending.unlisted.includes(target);
  await noteReadCut(me, idHex, pending.targets.filter(isUnbanned));
  const exclude = pending.targets.filter((target) => state.banned.has(target));
  // A ban that no relay has received doesn't lock anyone out.
  if (exclude.length === 0) return 'none';
  for (const member of pending.holders.filter((holder) => exclude.includes(holder))) {
    await runEdit(access, async () => stripHiddenRoles(access, await newestControlState(community), member));
    await noteBanStep(me, idHex, 'holders', [member]);
  }
  if (!pending.isForced && hasOtherInviteRegistries(state, me, openDoor())) {
    clearReadCutPending(me, idHex);
    return 'dropped';
  }
  const { refound } = keys;
  const { keep = [] } = (await latestReadCut(me, idHex)) ?? {};
  const isOwed = () => isBanOwed(me, idHex, exclude);
  const lockOut = () => refound({ keep, onlyKeep: true, exclude, isOwed });
  // The first attempt may only have completed an earlier key change.
  await lockOut().catch(lockOut);
  await noteReadCut(me, idHex, pending.targets);
  return 'finished';
}
