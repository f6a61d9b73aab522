import type { Pubkey } from '#src/core/contracts/ids.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { newestControlState } from '#src/community/admin/community-access.ts';
import { publishGuestbookEntry } from '#src/community/admin/guestbook/publish-guestbook-entry.ts';
import { isGuestbookWalked } from '#src/community/admin/guestbook/use-guestbook-walked.ts';
import {
  type ChannelRekeyPlan,
  listPrivateChannels,
  planMemberRemovalRekey,
} from '#src/community/admin/roles/access/plan-removal-rekey.ts';
import { type EditAccess, publishEditions, readQuickly, runEdit } from '#src/community/admin/roles/edits/run-edit.ts';
import { grantCitation } from '#src/community/protocol/authority.ts';
import { buildBanListEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/protocol/editions/next-edition.ts';
import { banListEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { hasOtherInviteRegistries } from '#src/community/protocol/rules/invite-registries.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import type { RefoundProgress } from '#src/community/sync/rekey/types.ts';
import { channelDisplayName } from '#src/community/sync/channels/build-channel-list.ts';
import { addReadCutPending, noteReadCut } from '#src/community/sync/wire/read-cut-records.ts';
import { liftBanOnOlderRoots } from './lift-ban-on-older-roots.ts';
import { mayBan, MODERATION_TEXTS, type ModerationAccess, splitTargets } from './moderation-access.ts';
import { sealStanding, stripRoles } from './take-standing.ts';

/** What a ban is doing: hiding the members, taking their roles, locking them out. */
export type BanPhase = 'silence' | 'roles' | 'rekey';

export interface BanOutcome {
  /** The community has new keys, which the banned members don't get. */
  readonly rekeyed: boolean;
  /** Others have live invite links, so the community keeps its keys. */
  readonly publicBan: boolean;
  readonly banned: readonly Pubkey[];
  /** Members whom the actor may not ban. */
  readonly skipped: readonly Pubkey[];
}

export interface BanRequest {
  readonly targets: readonly Pubkey[];
  readonly onPhase?: (phase: BanPhase) => void;
  readonly onStripProgress?: (done: number, total: number) => void;
  readonly onRekeyProgress?: (progress: RefoundProgress) => void;
  /** Changes the keys also where others have live invite links. */
  readonly forceRotate?: boolean;
}

export async function banMembers(
  access: ModerationAccess,
  { forceRotate = false, onPhase, onRekeyProgress, onStripProgress, targets }: BanRequest,
): Promise<BanOutcome> {
  const { community, keys, members, user } = access;
  const { idHex } = community;
  const me = user.pubkey;
  const state = await newestControlState(community);
  const { eligible, skipped } = splitTargets(targets, (target) => mayBan(state, me, target));
  if (eligible.length === 0) {
    const isOne = targets.length === 1;
    throw new Error(translate(isOne ? MODERATION_TEXTS.banNoPermissionOne : MODERATION_TEXTS.banNoPermissionMany));
  }
  const isRotating = forceRotate || !hasOtherInviteRegistries(state, me, eligible);
  if (isRotating && !keys.refound) throw new Error(translate(MODERATION_TEXTS.banNeedsEncryption));
  if (isRotating && !isGuestbookWalked(community)) throw new Error(translate(MODERATION_TEXTS.memberListUnread));
  const channelCuts = planChannelCuts(access, state, eligible);

  onPhase?.('silence');
  const stateBefore = await runEdit(access, () => sealStanding(access, state, eligible));
  const keep = members.filter((member) => !eligible.includes(member));
  // Noted first, since the page can close as soon as a relay has the list. It counts for those who are banned then.
  if (isRotating) for (const target of eligible) await addReadCutPending(me, idHex, target, keep, forceRotate);
  await changeBanList(access, (banned) => [...banned, ...eligible.filter((target) => !banned.includes(target))]);

  onPhase?.('roles');
  let done = 0;
  for (const target of eligible) {
    // Once they are banned, the community's state doesn't know their roles any more.
    await runEdit(access, () => stripRoles(access, stateBefore, target));
    onStripProgress?.(++done, eligible.length);
  }

  if (!isRotating) {
    if (channelCuts.length > 0) onPhase?.('rekey');
    await cutChannels(access, state, channelCuts, eligible.length);
    return { rekeyed: false, publicBan: true, banned: eligible, skipped };
  }
  onPhase?.('rekey');
  const rekeyed = await isDone(keys.refound?.({ keep, exclude: eligible, onProgress: onRekeyProgress }));
  if (rekeyed) noteReadCut(me, idHex, eligible);
  return { rekeyed, publicBan: false, banned: eligible, skipped };
}

/** What fails here is done when the community is opened the next time. */
const isDone = async (task: Promise<unknown> | undefined): Promise<boolean> =>
  task !== undefined &&
  task.then(
    () => true,
    () => false,
  );

/** While the members still hold the roles by which they see private channels. */
function planChannelCuts(
  { community, guestbook }: ModerationAccess,
  state: ControlState,
  targets: readonly Pubkey[],
): readonly ChannelRekeyPlan[] {
  const joined = [...(guestbook.coalesced ?? [])].flatMap(([member, entry]) => (entry.state === 'join' ? member : []));
  const channels = listPrivateChannels(community, state);
  return planMemberRemovalRekey(state.roster, state.ownerHex, targets, channels, state.banned, joined);
}

async function cutChannels(
  { community, keys }: ModerationAccess,
  state: ControlState,
  plans: readonly ChannelRekeyPlan[],
  count: number,
): Promise<void> {
  const uncut: string[] = [];
  for (const { channelIdHex, heldByMe, keep, removed } of plans) {
    const request = { channelIdHex, keepRecipients: keep, removedTargets: removed, forBan: true } as const;
    const isCut = heldByMe && (await isDone(keys.rekeyChannel?.(request)));
    if (!isCut) uncut.push(`#${channelDisplayName(community, state, channelIdHex)}`);
  }
  if (uncut.length === 0) return;
  toast({
    title: translate(MODERATION_TEXTS.channelsNotCutTitle),
    description: translate(MODERATION_TEXTS.channelsNotCut, { count, channels: uncut.join(', ') }),
    variant: 'destructive',
  });
}

/** The list is one entry: whoever wrote it without knowing the newest would lift what others have just banned. */
const changeBanList = (access: EditAccess, change: (banned: readonly Pubkey[]) => readonly Pubkey[]): Promise<void> =>
  runEdit(access, async () => {
    const { community, user } = access;
    const { state } = await readQuickly(access);
    const fields = nextEditionFields(state, community.id, user.pubkey, banListEntityId(community.id));
    await publishEditions(access, [buildBanListEdition(community.id, change([...state.banned]), fields)]);
  });

/** The member can come back, by joining again. */
export async function unbanMember(access: ModerationAccess, target: Pubkey): Promise<void> {
  const { community, dissolvedAtMs, guestbook, pool, user } = access;
  const state = await newestControlState(community);
  if (!mayBan(state, user.pubkey, target)) throw new Error(translate(MODERATION_TEXTS.noPermission));
  const bannedAt = state.bannedAt.get(target);
  if (bannedAt !== undefined) {
    const ms = bannedAt * 1000;
    const entry = guestbook.coalesced?.get(target);
    // A join from before the ban would make them a member at once.
    if (!guestbook.data || (entry?.state === 'join' && entry.ms <= ms)) {
      const vac = grantCitation(state, community.id, user.pubkey);
      await publishGuestbookEntry(pool, community, user, { type: 'kick', target, ms, vac }, dissolvedAtMs);
    }
  }
  await changeBanList(access, (banned) => banned.filter((member) => member !== target));
  // The ban is over all the same.
  await liftBanOnOlderRoots(pool, community, bannedAt ?? 0).catch(() => {});
}
