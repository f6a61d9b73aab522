import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { editionsOf } from '../../editions/edition-groups.ts';
import { admitWithAncestors, byVersion, type EditionLink } from '../../editions/edition-link.ts';
import { MAX_BANNED } from '../../editions/kind-editions.ts';
import { perEdition, perObject } from '../../editions/per-object.ts';
import { parseStringArray } from '../../json/strict-json.ts';
import { EDITION } from '../../kinds.ts';
import { hasCommunityPermission, permissionsAbovePosition } from '../../roster/member-permissions.ts';
import { canActOnMember, positionOf } from '../../roster/outranks.ts';
import { holdsAll, LOWEST_POSITION, PERMISSIONS } from '../../roster/permissions.ts';
import { tenureBitsFor } from '../../roster/tenure.ts';
import type { ControlState } from '../../types.ts';
import type { FoldPass } from '../fold-pass.ts';
import { rolesWithout } from '../roles-without.ts';

const { BAN } = PERMISSIONS;

const readTargets = perEdition(({ content }) =>
  parseStringArray(content)?.map((target) => target.toLowerCase() as Pubkey),
);

/** Determines who is banned, and since when. The latest list counts, as far as its author may ban the members on it. */
export function foldBanList(pass: FoldPass): Partial<ControlState> {
  const { groups, hints, ids } = pass.source;
  const links = editionsOf(groups, EDITION.banList).get(ids.banList) ?? [];

  // Goes through the versions in order: a list only counts if its author wasn't banned by the one before it and doesn't
  // owe their role to a banned member.
  const passWithout = rolesWithout(pass);
  /** The lists that count, with the members that each of them bans. */
  const lists = new Map<EditionLink, readonly Pubkey[]>();
  const vouched = new Set<EditionLink>();
  let bannedLast: ReadonlySet<Pubkey> = new Set();
  const isBanned = ({ author }: EditionLink) => bannedLast.has(author) || hints.banned?.has(author) === true;
  for (const rivals of byVersion(links).toReversed()) {
    const judge = judgeOf(passWithout(bannedLast));
    for (const link of rivals) if (judge.isVouchedFor(link)) vouched.add(link);
    const counted = rivals.filter((link) => judge.mayWrite(link) && (vouched.has(link) || !isBanned(link)));
    for (const link of counted) lists.set(link, judge.targetsOf(link));
    const [first] = counted.toSorted((a, b) => pass.rankOf(a.author) - pass.rankOf(b.author));
    if (first) bannedLast = bannedBy(lists.get(first));
  }

  // Otherwise, banned members could backdate a list to a version before their ban.
  const counts = (link: EditionLink) => lists.has(link) && (vouched.has(link) || !isBanned(link));
  const head = pass.pickHead(pass.candidatesOf(EDITION.banList, ids.banList, links, counts), counts);
  const bannedAt = new Map(Object.entries(hints.banMarks ?? {}) as [Pubkey, number][]);
  // Lists that are present are judged again, since an author's role may have arrived in the meantime.
  for (const { edition } of links) {
    for (const member of readTargets(edition) ?? []) {
      if (bannedAt.get(member) === edition.createdAt) bannedAt.delete(member);
    }
  }
  // Otherwise, a banned member could get anyone kicked with a list that was never in force.
  for (const link of admitWithAncestors([...lists.keys()], counts)) {
    for (const member of lists.get(link)?.filter(isHex64) ?? []) {
      bannedAt.set(member, Math.max(link.edition.createdAt, bannedAt.get(member) ?? 0));
    }
  }
  return { banned: head ? bannedBy(lists.get(head)) : new Set(hints.banned), bannedAt };
}

const bannedBy = (targets: readonly Pubkey[] = []): ReadonlySet<Pubkey> =>
  new Set(targets.slice(0, MAX_BANNED).filter(isHex64));

/** Judges lists by the roles in a pass. */
const judgeOf = perObject((pass: FoldPass) => {
  const { owner } = pass.source;
  const { rankedRoster, roster, tenure } = pass.state;
  const vouchedBits = ({ author, hash }: EditionLink, position = LOWEST_POSITION) =>
    tenureBitsFor(tenure, author, hash, position);
  const isVouchedFor = (link: EditionLink) => holdsAll(vouchedBits(link), BAN);
  const holdsRight = ({ author }: EditionLink): boolean => {
    if (!rankedRoster) return hasCommunityPermission(roster, author, owner, BAN);
    return author === owner || holdsAll(permissionsAbovePosition(roster, author, LOWEST_POSITION), BAN);
  };
  const rolesLet = twoKeyed((author: Pubkey, member: Pubkey) => canActOnMember(roster, author, owner, member, BAN));
  const mayBan = (link: EditionLink, member: Pubkey): boolean =>
    rolesLet(link.author, member) || (member !== owner && holdsAll(vouchedBits(link, positionOf(roster, member)), BAN));
  return {
    isVouchedFor,
    mayWrite: (link: EditionLink): boolean =>
      readTargets(link.edition) !== undefined && (isVouchedFor(link) || (holdsRight(link) && pass.hasAuthority(link))),
    targetsOf: (link: EditionLink): readonly Pubkey[] =>
      readTargets(link.edition)?.filter((member) => mayBan(link, member)) ?? [],
  };
});

/** Caches decisions by both keys, because each list names nearly the same members as the one before it. */
function twoKeyed(decide: (author: Pubkey, member: Pubkey) => boolean): (author: Pubkey, member: Pubkey) => boolean {
  const known = new Map<Pubkey, Map<Pubkey, boolean>>();
  return (author, member) => {
    let verdicts = known.get(author);
    if (!verdicts) known.set(author, (verdicts = new Map()));
    let verdict = verdicts.get(member);
    if (verdict === undefined) verdicts.set(member, (verdict = decide(author, member)));
    return verdict;
  };
}
