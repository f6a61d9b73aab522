import { translate } from '#src/i18n/translate.ts';
import { newestControlState } from '#src/community/admin/community-access.ts';
import { isGuestbookWalked } from '#src/community/admin/guestbook/use-guestbook-walked.ts';
import { hasCommunityPermission } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { hasOtherInviteRegistries } from '#src/community/protocol/rules/invite-registries.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import type { RefoundProgress } from '#src/community/sync/rekey/types.ts';
import {
  clearReadCutPending,
  getReadCutPending,
  noteReadCut,
  readCutPendingReady,
} from '#src/community/sync/wire/read-cut-records.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { MODERATION_TEXTS, type ModerationAccess } from './moderation-access.ts';

export const mayRotateKeys = ({ ownerHex, roster }: ControlState, actor: Pubkey): boolean =>
  hasCommunityPermission(roster, actor, ownerHex, PERMISSIONS.BAN);

/** Gives the community new keys, and all members with it. */
export async function rotateKeys(
  { community, keys, members, user }: Pick<ModerationAccess, 'community' | 'keys' | 'members' | 'user'>,
  { onProgress }: { readonly onProgress?: (progress: RefoundProgress) => void } = {},
): Promise<void> {
  const state = await newestControlState(community).catch(() => undefined);
  if (!state || state.heads.size === 0) throw new Error(translate(MODERATION_TEXTS.stillSyncing));
  if (!mayRotateKeys(state, user.pubkey)) throw new Error(translate(MODERATION_TEXTS.rotateNoPermission));
  if (!isGuestbookWalked(community)) throw new Error(translate(MODERATION_TEXTS.memberListUnread));
  if (!keys.refound) throw new Error(translate(MODERATION_TEXTS.rotateNeedsEncryption));
  await keys.refound({ keep: members, exclude: [], onProgress });
}

/**
 * Locks out members whom this device has banned without getting that far. Resolves to "none" when nothing is owed,
 * "dropped" when others hold invite links by now, and so the keys stay.
 */
export async function resumeBanRotation(
  { community, keys, user }: Pick<ModerationAccess, 'community' | 'keys' | 'user'>,
  state: ControlState,
): Promise<'none' | 'dropped' | 'finished'> {
  const { idHex } = community;
  await readCutPendingReady();
  const pending = getReadCutPending(user.pubkey, idHex);
  const exclude = pending?.targets.filter((target) => state.banned.has(target as Pubkey)) ?? [];
  // A ban that never reached a relay cuts nobody off.
  if (!pending || exclude.length === 0 || !keys.refound) return 'none';
  if (!pending.isForced && hasOtherInviteRegistries(state, user.pubkey)) {
    clearReadCutPending(user.pubkey, idHex);
    return 'dropped';
  }
  const { refound } = keys;
  const lockOut = () => refound({ keep: pending.keep as Pubkey[], exclude: exclude as Pubkey[] });
  // The first try may only have finished an earlier change of the keys.
  await lockOut().catch(lockOut);
  noteReadCut(user.pubkey, idHex, pending.targets);
  return 'finished';
}
