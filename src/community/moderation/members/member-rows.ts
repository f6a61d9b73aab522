// The member list is put together from what this device has seen, since no server keeps one.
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
 * How sure the time of a join is. `join`: the member's own word. `snapshot`: the member moved along when the keys changed, and
 * the time is that of the change. `observed`: nobody has written of a join. `claimed`: somebody who was left out has.
 */
export type JoinKind = 'join' | 'snapshot' | 'observed' | 'claimed';

export interface MemberRow {
  readonly pubkey: Pubkey;
  readonly joinMs?: number | undefined;
  readonly joinKind: JoinKind;
  readonly invite?: InviteAttribution | undefined;
  /** 0 for somebody of whom this device has no message. */
  readonly lastSeenMs: number;
  /** Has written under old keys long after they were replaced, so the new ones haven't arrived. */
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

/** What somebody last wrote under the highest root that they have used. */
export interface LastWords {
  readonly epoch: Epoch;
  readonly ms: number;
}

/** The keys need a while to reach everybody, and what was written meanwhile to be sent. */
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
  /** When the keys last changed, as far as this device knows. */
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
      // Whoever was locked out can still write joins into the old guestbook, with any name and any date.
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

/** Each change of keys writes everybody into the guestbook anew. When they came, their own word or the first change tells. */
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
