// Builds the member list from the data on this device, since no server has one.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type {
  GuestbookEntry,
  GuestbookHistory,
  GuestbookStates,
  InviteAttribution,
} from '#src/community/protocol/guestbook/types.ts';
import { memberRoles } from '#src/community/protocol/roster/member-permissions.ts';
import { bestRolePosition } from '#src/community/protocol/roster/outranks.ts';
import type { Epoch, Roster } from '#src/community/protocol/types.ts';

/**
 * How reliable the join date is. `join`: stated by the member. `snapshot`: the member was carried over in a key change,
 * and the date is that of the change. `observed`: there is no join entry. `claimed`: stated by a person who was left
 * out of a key change.
 */
export type JoinKind = 'join' | 'snapshot' | 'observed' | 'claimed';

export interface MemberRow {
  readonly pubkey: Pubkey;
  readonly joinMs?: number | undefined;
  readonly joinKind: JoinKind;
  readonly invite?: InviteAttribution | undefined;
  /** 0 if this device has no message by the member. */
  readonly lastSeenMs: number;
  /** Whether the member still used old keys long after they were replaced, and so lacks the new ones. */
  readonly behind: boolean;
  readonly roleIds: readonly string[];
  /** A smaller number is a higher rank. */
  readonly highestPosition?: number | undefined;
  readonly isOwner: boolean;
  readonly isSelf: boolean;
  readonly suspicious: boolean;
  /** Whether the member was left out of the last key change without being banned. */
  readonly omitted: boolean;
}

/** The last message under the newest root that a member has used. */
export interface LastWords {
  readonly epoch: Epoch;
  readonly ms: number;
}

/** How long it may take until everyone has new keys and has sent pending messages. */
const FOLLOW_MS = 10 * 60_000;

export interface MemberSources {
  readonly members: Iterable<Pubkey>;
  readonly coalesced: GuestbookStates;
  readonly history: GuestbookHistory;
  readonly banned: ReadonlySet<Pubkey>;
  readonly lastWordsOf: ReadonlyMap<Pubkey, LastWords>;
  readonly seenMs: ReadonlyMap<Pubkey, number>;
  readonly roster: Roster | undefined;
  readonly currentEpoch: Epoch;
  /** When the keys last changed, if known. */
  readonly keysChangedMs: number | undefined;
  readonly owner: Pubkey | undefined;
  readonly me: Pubkey | undefined;
  readonly suspicious: ReadonlySet<Pubkey>;
}

export function buildMemberRows(sources: MemberSources): MemberRow[] {
  const { banned, coalesced, currentEpoch, history, lastWordsOf, me, owner, roster, seenMs, suspicious } = sources;
  const followedBy = (sources.keysChangedMs ?? Infinity) + FOLLOW_MS;
  const members = new Set(sources.members);
  const omitted = new Set(
    [...coalesced.values()].flatMap(({ pubkey, state }) =>
      state === 'refounded' && !members.has(pubkey) && !banned.has(pubkey) ? pubkey : [],
    ),
  );
  return [...new Set([...members, ...suspicious, ...omitted])].map((pubkey) => {
    const isClaimed = omitted.has(pubkey);
    const join = coalesced.get(pubkey)?.state === 'join' ? joinOf(history.get(pubkey) ?? []) : undefined;
    const lastWords = lastWordsOf.get(pubkey);
    return {
      pubkey,
      joinMs: join?.ms,
      // People who were locked out can still write joins to the old guestbook, with any name and date.
      joinKind: isClaimed ? 'claimed' : !join ? 'observed' : join.fromSnapshot ? 'snapshot' : 'join',
      invite: join?.invite,
      lastSeenMs: seenMs.get(pubkey) ?? 0,
      behind: lastWords !== undefined && lastWords.epoch < currentEpoch && lastWords.ms > followedBy,
      roleIds: roster ? memberRoles(roster, pubkey).map(({ roleId }) => roleId) : [],
      highestPosition: roster && bestRolePosition(roster, pubkey),
      isOwner: pubkey === owner,
      isSelf: pubkey === me,
      suspicious: suspicious.has(pubkey),
      omitted: isClaimed,
    };
  });
}

/**
 * Each key change adds entries for all members. The join date comes from the member's own entry or, without one, from
 * the first change.
 */
const joinOf = (entries: readonly GuestbookEntry[]): GuestbookEntry | undefined => {
  const joins = entries.filter(({ state }) => state === 'join');
  return joins.findLast(({ fromSnapshot }) => !fromSnapshot) ?? joins[0];
};

export interface MemberFilter {
  readonly query?: string;
  readonly nameMatch?: (pubkey: Pubkey, query: string) => boolean;
  readonly roleIds?: readonly string[];
  readonly noRole?: boolean;
  readonly behindOnly?: boolean;
  readonly suspiciousOnly?: boolean;
  /** Members who were left out are only shown with this filter. */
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

/** Sort keys in order of priority, ascending. */
const SORT_KEYS: Readonly<Record<Exclude<MemberSort, 'name'>, (row: MemberRow) => readonly number[]>> = {
  role: ({ highestPosition = Infinity, isOwner, joinMs = Infinity }) => [isOwner ? 0 : highestPosition, joinMs],
  'joined-newest': ({ joinMs = -1 }) => [-joinMs],
  'joined-oldest': ({ joinMs = Infinity }) => [joinMs],
  seen: ({ lastSeenMs }) => [-lastSeenMs],
};

/** Suspicious members come first; then the selected order applies. */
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
