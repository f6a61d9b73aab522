// The member list is put together from what this device has seen, since no server keeps one.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { GuestbookHistory, GuestbookStates, InviteAttribution } from '#src/community/protocol/guestbook/types.ts';
import { memberRoles } from '#src/community/protocol/roster/member-permissions.ts';
import { bestRolePosition } from '#src/community/protocol/roster/outranks.ts';
import type { Epoch, Roster } from '#src/community/protocol/types.ts';

/**
 * How sure the time of a join is. `join`: the member's own word. `snapshot`: the member moved along when the keys changed, and
 * the time is that of the change. `observed`: nobody has written of a join.
 */
export type JoinKind = 'join' | 'snapshot' | 'observed';

export interface MemberRow {
  readonly pubkey: Pubkey;
  readonly joinMs?: number | undefined;
  readonly joinKind: JoinKind;
  readonly invite?: InviteAttribution | undefined;
  /** 0 for somebody of whom this device has no message. */
  readonly lastSeenMs: number;
  /** The highest root under which the member has written. */
  readonly epoch?: Epoch | undefined;
  /** That root is no longer the present one. */
  readonly behind: boolean;
  readonly roleIds: readonly string[];
  /** Smaller is higher. */
  readonly highestPosition?: number | undefined;
  readonly isOwner: boolean;
  readonly isSelf: boolean;
  readonly suspicious: boolean;
  /** Left out when the keys last changed, without being banned. */
  readonly omitted: boolean;
}

export interface MemberSources {
  readonly members: Iterable<Pubkey>;
  readonly coalesced: GuestbookStates;
  readonly history: GuestbookHistory;
  readonly banned: ReadonlySet<Pubkey>;
  readonly epochOf: ReadonlyMap<Pubkey, Epoch>;
  readonly seenMs: ReadonlyMap<Pubkey, number>;
  readonly roster: Roster | undefined;
  readonly currentEpoch: Epoch;
  readonly owner: Pubkey | undefined;
  readonly me: Pubkey | undefined;
  readonly suspicious: ReadonlySet<Pubkey>;
}

export function buildMemberRows(sources: MemberSources): MemberRow[] {
  const { banned, coalesced, currentEpoch, epochOf, history, me, owner, roster, seenMs, suspicious } = sources;
  const members = new Set(sources.members);
  const omitted = new Set(
    [...coalesced.values()].flatMap(({ pubkey, state }) =>
      state === 'refounded' && !members.has(pubkey) && !banned.has(pubkey) ? pubkey : [],
    ),
  );
  return [...new Set([...members, ...suspicious, ...omitted])].map((pubkey) => {
    const latest = coalesced.get(pubkey);
    const join = omitted.has(pubkey)
      ? history.get(pubkey)?.findLast(({ state }) => state === 'join')
      : latest?.state === 'join'
        ? latest
        : undefined;
    const epoch = epochOf.get(pubkey);
    return {
      pubkey,
      joinMs: join?.ms,
      joinKind: !join ? 'observed' : join.fromSnapshot ? 'snapshot' : 'join',
      invite: join?.invite,
      lastSeenMs: seenMs.get(pubkey) ?? 0,
      epoch,
      behind: epoch !== undefined && epoch < currentEpoch,
      roleIds: roster ? memberRoles(roster, pubkey).map(({ roleId }) => roleId) : [],
      highestPosition: roster && bestRolePosition(roster, pubkey),
      isOwner: pubkey === owner,
      isSelf: pubkey === me,
      suspicious: suspicious.has(pubkey),
      omitted: omitted.has(pubkey),
    };
  });
}

export interface MemberFilter {
  readonly query?: string;
  readonly nameMatch?: (pubkey: Pubkey, query: string) => boolean;
  readonly roleIds?: readonly string[];
  readonly noRole?: boolean;
  readonly behindOnly?: boolean;
  readonly suspiciousOnly?: boolean;
  /** Those who were left out are never shown among the others. */
  readonly omittedOnly?: boolean;
  readonly viaInvite?: boolean;
  readonly inviter?: string | undefined;
}

export function filterMemberRows(rows: readonly MemberRow[], filter: MemberFilter): MemberRow[] {
  const { behindOnly, inviter, nameMatch, noRole, omittedOnly = false, roleIds, suspiciousOnly, viaInvite } = filter;
  const query = filter.query?.trim().toLowerCase() ?? '';
  const hasRole = ({ roleIds: held }: MemberRow): boolean =>
    (roleIds?.some((id) => held.includes(id)) ?? false) || (noRole === true && held.length === 0);
  return rows.filter(
    (row) =>
      row.omitted === omittedOnly &&
      (!behindOnly || row.behind) &&
      (!suspiciousOnly || row.suspicious) &&
      (!viaInvite || row.invite !== undefined) &&
      (inviter === undefined || row.invite?.creator === inviter) &&
      ((!roleIds?.length && !noRole) || hasRole(row)) &&
      (!query || row.pubkey.startsWith(query) || nameMatch?.(row.pubkey, query) === true),
  );
}

export type MemberSort = 'role' | 'joined-newest' | 'joined-oldest' | 'name' | 'seen';

/** Both as numbers and the smaller one first. */
const SORT_KEYS: Readonly<Record<Exclude<MemberSort, 'name'>, (row: MemberRow) => readonly number[]>> = {
  role: ({ highestPosition = Infinity, isOwner, joinMs = Infinity }) => [isOwner ? 0 : highestPosition, joinMs],
  'joined-newest': ({ joinMs = -1 }) => [-joinMs],
  'joined-oldest': ({ joinMs = Infinity }) => [joinMs],
  seen: ({ lastSeenMs }) => [-lastSeenMs],
};

/** Those who try what they may not do come first, then everybody as asked. */
export function sortMemberRows(
  rows: readonly MemberRow[],
  sort: MemberSort,
  compareNames: (a: Pubkey, b: Pubkey) => number,
): MemberRow[] {
  const keysOf = (row: MemberRow): readonly number[] => [
    row.suspicious ? 0 : 1,
    ...(sort === 'name' ? [] : SORT_KEYS[sort](row)),
  ];
  return rows
    .map((row) => ({ row, keys: keysOf(row) }))
    .toSorted(
      (a, b) =>
        compareKeys(a.keys, b.keys) ||
        (sort === 'name' ? compareNames(a.row.pubkey, b.row.pubkey) : 0) ||
        (a.row.pubkey < b.row.pubkey ? -1 : 1),
    )
    .map(({ row }) => row);
}

function compareKeys(a: readonly number[], b: readonly number[]): number {
  const at = a.findIndex((key, index) => key !== b[index]);
  return at < 0 ? 0 : a[at]! < b[at]! ? -1 : 1;
}
