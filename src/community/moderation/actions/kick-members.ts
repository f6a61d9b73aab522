import type { Pubkey } from '#src/core/contracts/ids.ts';
import { reasonOr } from '#src/core/reason-of.ts';
import { translate } from '#src/i18n/translate.ts';
import { newestControlState } from '#src/community/admin/community-access.ts';
import { publishGuestbookEntry } from '#src/community/admin/guestbook/publish-guestbook-entry.ts';
import { runEdit } from '#src/community/admin/roles/edits/run-edit.ts';
import { grantCitation } from '#src/community/protocol/authority.ts';
import { mayKick, MODERATION_TEXTS, type ModerationAccess, splitTargets } from './moderation-access.ts';
import { sealStanding, stripRoles } from './take-standing.ts';

export interface KickOutcome {
  readonly kicked: readonly Pubkey[];
  readonly failed: readonly { readonly target: Pubkey; readonly message: string }[];
  /** Members that the actor may not kick. */
  readonly skipped: readonly Pubkey[];
}

export interface KickRequest {
  readonly targets: readonly Pubkey[];
  readonly onProgress?: (done: number, total: number) => void;
}

/** Ends memberships and removes roles. Kicked members keep their keys and can rejoin with any invite. */
export async function kickMembers(
  access: Omit<ModerationAccess, 'keys' | 'members' | 'guestbook'>,
  { onProgress, targets }: KickRequest,
): Promise<KickOutcome> {
  const { community, dissolvedAtMs, pool, user } = access;
  const state = await newestControlState(community);
  const { eligible, skipped } = splitTargets(targets, (target) => mayKick(state, user.pubkey, target));
  if (eligible.length === 0) {
    const isOne = targets.length === 1;
    throw new Error(translate(isOne ? MODERATION_TEXTS.kickNoPermissionOne : MODERATION_TEXTS.kickNoPermissionMany));
  }
  const vac = grantCitation(state, community.id, user.pubkey);
  const kicked: Pubkey[] = [];
  const failed: { target: Pubkey; message: string }[] = [];
  for (const target of eligible) {
    try {
      await runEdit(access, async () => stripRoles(access, await sealStanding(access, state, [target]), target));
      await publishGuestbookEntry(pool, community, user, { type: 'kick', target, vac }, dissolvedAtMs);
      kicked.push(target);
    } catch (error) {
      failed.push({ target, message: reasonOr(error, translate(MODERATION_TEXTS.kickFailed)) });
    }
    onProgress?.(kicked.length + failed.length, eligible.length);
  }
  if (kicked.length === 0) throw new Error(failed[0]?.message || translate(MODERATION_TEXTS.kickFailed));
  return { kicked, failed, skipped };
}
