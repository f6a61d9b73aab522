import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { banListLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { formatList, translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { newestControlState } from '#src/community/admin/community-access.ts';
import { loadGuestbookMembers } from '#src/community/admin/guestbook/guestbook-members.ts';
import { publishGuestbookEntry } from '#src/community/admin/guestbook/publish-guestbook-entry.ts';
import { type GuestbookWait, walkGuestbook } from '#src/community/admin/guestbook/walk-guestbook.ts';
import { openDoor } from '#src/community/admin/invites/open-door.ts';
import {
  type ChannelRekeyPlan,
  listPrivateChannels,
  planMemberRemovalRekey,
} from '#src/community/admin/roles/access/plan-removal-rekey.ts';
import { type EditAccess, publishEditions, readQuickly, runEdit } from '#src/community/admin/roles/edits/run-edit.ts';
import { grantCitation } from '#src/community/protocol/authority.ts';
import { buildBanListEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { banListEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { hasOtherInviteRegistries } from '#src/community/protocol/rules/invite-registries.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import type { RefoundProgress } from '#src/community/sync/rekey/types.ts';
import { channelDisplayName } from '#src/community/sync/channels/build-channel-list.ts';
import { withBan } from '#src/community/sync/rekey/key-locks.ts';
import {
  addReadCutPending,
  latestReadCut,
  noteBanStep,
  noteReadCut,
  settleWhoStays,
} from '#src/community/sync/rekey/read-cut-records.ts';
import { liftBanOnOlderRoots } from './lift-ban-on-older-roots.ts';
import { mayBan, MODERATION_TEXTS, type ModerationAccess, splitTargets } from './moderation-access.ts';
import { holdsRolesToTake, sealStanding, stripRoles } from './take-standing.ts';

/**
 * What a ban is currently doing: reading the member list, banning the members, taking their roles, or changing keys.
 */
export type BanPhase = 'members' | 'silence' | 'roles' | 'rekey';

export interface BanOutcome {
  /** Whether the community has new keys, which the banned members don't get. */
  readonly rekeyed: boolean;
  /** Whether the community keeps its keys because others have live invite links. */
  readonly publicBan: boolean;
  readonly banned: readonly Pubkey[];
  /** Members whom the actor may not ban. */
  readonly skipped: readonly Pubkey[];
}

export interface BanRequest {
  readonly targets: readonly Pubkey[];
  readonly onPhase?: (phase: BanPhase) => void;
  /** Options for reading the member list, which determines who gets the new keys. */
  readonly listing?: GuestbookWait;
  readonly onStripProgress?: (done: number, total: number) => void;
  readonly onRekeyProgress?: (progress: RefoundProgress) => void;
  /** Changes the keys even if others have live invite links. */
  readonly forceRotate?: boolean;
}

export async function banMembers(
  access: ModerationAccess,
  { forceRotate = false, listing, onPhase, onRekeyProgress, onStripProgress, targets }: BanRequest,
): Promise<BanOutcome> {
  const { community, keys, user } = access;
  const { idHex } = community;
  const me = user.pubkey;
  const state = await newestControlState(community);
  const { eligible, skipped } = splitTargets(targets, (target) => mayBan(state, me, target));
  if (eligible.length === 0) {
    const isOne = targets.length === 1;
    throw new Error(translate(isOne ? MODERATION_TEXTS.banNoPermissionOne : MODERATION_TEXTS.banNoPermissionMany));
  }
  const isRotating = forceRotate || !hasOtherInviteRegistries(state, me, openDoor(), eligible);
  if (isRotating && !keys.refound) throw new Error(translate(MODERATION_TEXTS.banNeedsEncryption));
  const channelCuts = planChannelCuts(access, state, eligible);

  const holders = eligible.filter((target) => holdsRolesToTake(state, me, target));
  // Started together with the request for the lock, so that no other tab mistakes the ban for an unfinished one. The
  // members are banned even while another ban is still changing keys.
  const silencing = silence(access, state, { eligible, holders, isForced: forceRotate, isRotating, listing, onPhase });
  silencing.catch(() => {}); // Errors are handled where it is awaited below.
  return withBan(community, async () => {
    const stateBefore = await silencing;
    onPhase?.('roles');
    let done = 0;
    for (const target of eligible) {
      // Once the members are banned, the community's state no longer contains their roles.
      await runEdit(access, () => stripRoles(access, stateBefore, target));
      await noteBanStep(me, idHex, 'holders', [target]);
      onStripProgress?.(++done, eligible.length);
    }

    if (!isRotating) {
      if (channelCuts.length > 0) onPhase?.('rekey');
      await cutChannels(access, state, channelCuts, eligible.length);
      await noteReadCut(me, idHex, eligible);
      return { rekeyed: false, publicBan: true, banned: eligible, skipped };
    }
    onPhase?.('rekey');
    const { keep = [] } = (await latestReadCut(me, idHex)) ?? {};
    const isOwed = () => isBanOwed(me, idHex, eligible);
    const request = { keep, onlyKeep: true, exclude: eligible, isOwed, onProgress: onRekeyProgress };
    const rekeyed = await isDone(keys.refound?.(request));
    if (rekeyed) await noteReadCut(me, idHex, eligible);
    return { rekeyed, publicBan: false, banned: eligible, skipped };
  });
}

interface Silencing extends Pick<BanRequest, 'listing' | 'onPhase'> {
  readonly eligible: readonly Pubkey[];
  readonly holders: readonly Pubkey[];
  readonly isForced: boolean;
  readonly isRotating: boolean;
}

/** Adds the members to the ban list. Resolves to the state that still contains their roles. */
async function silence(
  access: ModerationAccess,
  state: ControlState,
  { eligible, holders, isForced, isRotating, listing, onPhase }: Silencing,
): Promise<ControlState> {
  const { community, members, user } = access;
  // Recorded first, since the page can be closed at any moment.
  const keep = members.filter((member) => !eligible.includes(member));
  await addReadCutPending(user.pubkey, community.idHex, { targets: eligible, holders, keep, isForced });
  try {
    if (isRotating) {
      onPhase?.('members');
      if (!(await readWhoStays(access, state, listing))) {
        throw new Error(translate(MODERATION_TEXTS.memberListUnread));
      }
    }
    onPhase?.('silence');
    const stateBefore = await runEdit(access, () => sealStanding(access, state, eligible));
    await addToBanList(access, eligible);
    return stateBefore;
  } catch (error) {
    // The user sees the error, so the ban must not be completed later without their knowledge.
    await noteReadCut(user.pubkey, community.idHex, eligible);
    throw error;
  }
}

/**
 * Has to happen before the ban is published: afterwards, the banned people can join again under another name. Resolves
 * to false if the member list can't be read.
 */
export async function readWhoStays(
  { community, pool, user }: EditAccess,
  state: ControlState,
  listing?: GuestbookWait,
): Promise<boolean> {
  if (!(await walkGuestbook(pool, community, listing))) return false;
  await settleWhoStays(user.pubkey, community.idHex, await loadGuestbookMembers(community, state));
  return true;
}

export async function addToBanList(access: EditAccess, targets: readonly Pubkey[]): Promise<void> {
  const { community, user } = access;
  await changeBanList(access, (banned) => [...banned, ...targets.filter((target) => !banned.includes(target))]);
  await noteBanStep(user.pubkey, community.idHex, 'unlisted', targets);
}

/** Whether a ban of these members is still unfinished, in this tab or another one. */
export const isBanOwed = async (self: Pubkey, communityId: CommunityId, targets: readonly Pubkey[]): Promise<boolean> =>
  (await latestReadCut(self, communityId))?.targets.some((target) => targets.includes(target)) === true;

/** Failed steps are repeated when the community is opened the next time. */
const isDone = async (task: Promise<unknown> | undefined): Promise<boolean> =>
  task !== undefined &&
  task.then(
    () => true,
    () => false,
  );

/** Must run while the members still have the roles that let them see private channels. */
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
    description: translate(MODERATION_TEXTS.channelsNotCut, { count, channels: formatList(uncut) }),
    variant: 'destructive',
  });
}

/**
 * The ban list is a single entry: writing it without knowing its newest version would undo the latest bans by others.
 */
const changeBanList = (access: EditAccess, change: (banned: readonly Pubkey[]) => readonly Pubkey[]): Promise<void> =>
  withTabLock(banListLock(access.community.idHex), () =>
    runEdit(access, async () => {
      const { community, user } = access;
      const { state } = await readQuickly(access);
      const fields = nextEditionFields(state, community.id, user.pubkey, banListEntityId(community.id));
      await publishEditions(access, [buildBanListEdition(community.id, change([...state.banned]), fields)]);
    }),
  );

/** Lifts a ban. The user becomes a member again by joining. */
export async function unbanMember(access: ModerationAccess, target: Pubkey): Promise<void> {
  const { community, dissolvedAtMs, guestbook, pool, user } = access;
  const state = await newestControlState(community);
  if (!mayBan(state, user.pubkey, target)) throw new Error(translate(MODERATION_TEXTS.noPermission));
  const bannedAt = state.bannedAt.get(target);
  if (bannedAt !== undefined) {
    const ms = bannedAt * 1000;
    const entry = guestbook.coalesced?.get(target);
    // A join from before the ban would make them a member immediately.
    if (!guestbook.data || (entry?.state === 'join' && entry.ms <= ms)) {
      const vac = grantCitation(state, community.id, user.pubkey);
      await publishGuestbookEntry(pool, community, user, { type: 'kick', target, ms, vac }, dissolvedAtMs);
    }
  }
  await changeBanList(access, (banned) => banned.filter((member) => member !== target));
  // No further keys are changed for this ban, and the next ban reads the member list again.
  await noteReadCut(user.pubkey, community.idHex, [target]);
  // The ban is lifted even if this fails.
  await liftBanOnOlderRoots(pool, community, bannedAt ?? 0).catch(() => {});
}
