// Deletions, kicks and time-outs only count while whoever wrote them has the right to them. So a change of roles can
// bring back what a moderator has removed.
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { groupBy } from '#src/core/group-by.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { citesCurrentGrant } from '#src/community/protocol/authority.ts';
import { foldTimeouts, isTimeoutActive } from '#src/community/protocol/guestbook/fold-timeouts.ts';
import { latestGuestbookStates } from '#src/community/protocol/guestbook/latest-guestbook-states.ts';
import { GUESTBOOK_KICK_KIND, GUESTBOOK_TIMEOUT_KIND } from '#src/community/protocol/kinds.ts';
import { hasChannelPermission } from '#src/community/protocol/roster/may-send-in-channel.ts';
import { memberRoles } from '#src/community/protocol/roster/member-permissions.ts';
import { canActOnMember, outranks } from '#src/community/protocol/roster/outranks.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { canManageMessagesOf } from '#src/community/protocol/rules/channel-members.ts';
import type { Community, CommunityChannel, ControlState } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '#src/community/sync/channels/build-channel-list.ts';
import { guestbookCoalesceOptions, guestbookRights } from '#src/community/sync/control/guestbook-context.ts';
import { waitForHistories } from '#src/community/sync/history/wait-for-histories.ts';
import { deletedMessageIds } from '#src/community/sync/rows/deleted-message-ids.ts';
import type { ChatRowRules } from '#src/community/sync/rows/types.ts';
import { loadChannelMessagesById } from '#src/community/sync/store/channel-queries.ts';
import { channelOf, communityStore } from '#src/community/sync/store/community-store.ts';
import { fillGuestbookAddresses } from '#src/community/sync/store/guestbook-addresses.ts';
import { loadPlaneRumors } from '#src/community/sync/store/plane-rumors.ts';

export interface RevivedModeration {
  readonly messages: readonly { readonly channel: CommunityChannel; readonly ids: readonly EventId[] }[];
  readonly kicks: readonly { readonly target: Pubkey; readonly ms: number }[];
  readonly timeouts: readonly { readonly target: Pubkey; readonly until: number; readonly ms: number }[];
}

interface RolesChange {
  readonly community: Community;
  readonly me: Pubkey;
  readonly before: ControlState;
  readonly after: ControlState;
}

/** How long a new device may take to read the channels. */
const LONGEST_READ_MS = 10_000;

/** What counts before the change and not after it, as far as this account may do the same. */
export async function findRevived(change: RolesChange): Promise<RevivedModeration> {
  const staff = staffConcerned(change);
  if (staff.length === 0) return { messages: [], kicks: [], timeouts: [] };
  const channelIds = buildCommunityChannelList(change.community, change.before).map(({ idHex }) => idHex);
  await waitForHistories(channelIds, AbortSignal.timeout(LONGEST_READ_MS));
  const [messages, entries] = await Promise.all([findMessages(change, staff), findEntries(change, new Set(staff))]);
  return { messages, ...entries };
}

const { BAN, KICK, MANAGE_MESSAGES, MODERATE_MEMBERS } = PERMISSIONS;

/** Moderators whose own rights change, or who no longer rank above somebody. */
function staffConcerned({ after, before, me }: RolesChange): Pubkey[] {
  const { everyone = 0n, grants, overwrites = [] } = before.roster;
  const elevated = overwrites.filter(({ allow }) => (allow & MANAGE_MESSAGES) !== 0n).map(({ target }) => target);
  const isModerator = (member: Pubkey) => {
    const roles = memberRoles(before.roster, member);
    const permissions = roles.reduce((all, role) => all | role.permissions, everyone);
    const isNamed = (id: string) => id === member || roles.some(({ roleId }) => roleId === id);
    return (
      (permissions & (BAN | KICK | MANAGE_MESSAGES | MODERATE_MEMBERS)) !== 0n ||
      elevated.some((target) => target.kind === 'everyone' || isNamed(target.id))
    );
  };
  const standingIn = ({ roster }: ControlState, member: Pubkey) =>
    memberRoles(roster, member)
      .map(({ permissions, position, roleId }) => [roleId, permissions, position].join(':'))
      .join();
  const holders = new Set([...grants, ...after.roster.grants].map(({ member }) => member));
  const changed = new Set([...holders].filter((member) => standingIn(before, member) !== standingIn(after, member)));
  const ranksAbove = ({ ownerHex, roster }: ControlState, member: Pubkey, other: Pubkey) =>
    outranks(roster, member, ownerHex, other);
  const channelIds = [...before.channels.values()].map(({ channelIdHex }) => channelIdHex);
  const isConcerned = (member: Pubkey) =>
    changed.has(member) ||
    [...changed].some((other) => ranksAbove(before, member, other) && !ranksAbove(after, member, other)) ||
    channelIds.some(
      (channelId) =>
        hasChannelPermission(before, channelId, member, MANAGE_MESSAGES) &&
        !hasChannelPermission(after, channelId, member, MANAGE_MESSAGES),
    );
  return grants.flatMap(({ member }) => (member !== me && isModerator(member) && isConcerned(member) ? member : []));
}

/** Judges each message by itself, because a deletion can also name some that its author had no right to delete. */
async function findMessages(
  { after, before, community, me }: RolesChange,
  staff: readonly Pubkey[],
): Promise<RevivedModeration['messages']> {
  const deletions = await communityStore(community.idHex).query([{ kinds: [DELETION_KIND], authors: staff }]);
  const byChannel = groupBy(deletions, channelOf);
  const channels = buildCommunityChannelList(community, before).filter(({ idHex }) => byChannel.has(idHex));
  const found = channels.map(async (channel) => {
    const named = byChannel.get(channel.idHex)?.flatMap(({ tags }) => tags.filter(([name]) => name === 'e')) ?? [];
    const ids = new Set(named.flatMap(([, id]) => id ?? []));
    const rows = await loadChannelMessagesById(community.idHex, channel.idHex, ids);
    const staying = deletedMessageIds(rows, deletionRightsIn(after, community));
    const deleted = deletedMessageIds(rows, deletionRightsIn(before, community));
    const mayDelete = (author: Pubkey) => canManageMessagesOf(after, me, author, channel.idHex);
    const revived = rows.filter(({ rumorId }) => deleted.has(rumorId) && !staying.has(rumorId));
    return { channel, ids: revived.flatMap(({ author, rumorId }) => (mayDelete(author) ? rumorId : [])) };
  });
  return (await Promise.all(found)).filter(({ ids }) => ids.length > 0);
}

const deletionRightsIn =
  (state: ControlState, { id }: Community): NonNullable<ChatRowRules['canDelete']> =>
  (deleter: Pubkey, author: Pubkey, { citation }, channelId?: ChannelId) =>
    canManageMessagesOf(state, deleter, author, channelId) && citesCurrentGrant(state, id, deleter, citation);

async function findEntries(
  { after, before, community, me }: RolesChange,
  staff: ReadonlySet<Pubkey>,
): Promise<Pick<RevivedModeration, 'kicks' | 'timeouts'>> {
  const rumors = await loadPlaneRumors(community.idHex, 'guestbook');
  const isModeration = (kind: number) => kind === GUESTBOOK_KICK_KIND || kind === GUESTBOOK_TIMEOUT_KIND;
  if (!rumors.some(({ author, kind }) => isModeration(kind) && staff.has(author))) return { kicks: [], timeouts: [] };
  const entries = await fillGuestbookAddresses(community, rumors);
  const now = nowMs();
  const mayAct = (member: Pubkey, ...rights: readonly bigint[]) =>
    rights.some((bits) => canActOnMember(after.roster, me, after.ownerHex, member, bits));

  const [statesBefore, statesAfter] = [before, after].map((state) =>
    latestGuestbookStates(entries, guestbookCoalesceOptions(community, state, now)),
  );
  const [timeoutsBefore, timeoutsAfter] = [before, after].map((state) => {
    const { banned, ownerHex } = state;
    return foldTimeouts(entries, { ...guestbookRights(state, community.id), nowMs: now, banned, ownerHex });
  });
  return {
    kicks: [...(statesBefore ?? [])].flatMap(([target, { ms, state }]) => {
      const isRevived = state === 'kick' && statesAfter?.get(target)?.state === 'join';
      return isRevived && mayAct(target, KICK, BAN) ? { target, ms } : [];
    }),
    timeouts: [...(timeoutsBefore ?? [])].flatMap(([target, timeout]) => {
      const isRevived = isTimeoutActive(timeout, now) && (timeoutsAfter?.get(target)?.until ?? 0) < timeout.until;
      return isRevived && mayAct(target, MODERATE_MEMBERS) ? { target, until: timeout.until, ms: timeout.ms } : [];
    }),
  };
}
