import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { admitWithAncestors, byVersion, type EditionLink } from '../../editions/edition-link.ts';
import { MAX_BANNED } from '../../editions/kind-editions.ts';
import { perEdition, perObject } from '../../editions/per-object.ts';
import { parseStringArray } from '../../json/strict-json.ts';
import { hasCommunityPermission, permissionsAbovePosition } from '../../roster/member-permissions.ts';
import { canActOnMember, positionOf } from '../../roster/outranks.ts';
import { holdsAll, LOWEST_POSITION, PERMISSIONS } from '../../roster/permissions.ts';
import { tenureBitsFor } from '../../roster/tenure.ts';
import type { FoldPass } from '../fold-pass.ts';
import { rolesWithout } from '../roles-without.ts';

const { BAN } = PERMISSIONS;

/** Everybody on a list, whether its author may ban them or not. */
export const readTargets = perEdition(({ content }) =>
  parseStringArray(content)?.map((target) => target.toLowerCase() as Pubkey),
);

export interface JudgedLists {
  /** The lists that may count, with the members that each of them bans. */
  readonly lists: ReadonlyMap<EditionLink, readonly Pubkey[]>;
  /** Whether a list may count and its author isn't banned. */
  readonly counts: (link: EditionLink) => boolean;
}

/** Judges any selection of a community's ban lists, newest first. */
export function banListJudge(pass: FoldPass): (links: readonly EditionLink[]) => JudgedLists {
  const passWithout = rolesWithout(pass);
  return (links) => {
    const judged = judgeInOrder(pass, passWithout, links);
    const { counts, lists } = judged;
    const all = [...lists.keys()];
    if (all.every(counts)) return judged;
    // Otherwise, banned members could ban or unban others with lists that they date back to before their own ban.
    return judgeInOrder(pass, passWithout, admitWithAncestors(all, counts).toReversed(), counts);
  };
}

/**
 * Goes through the versions in order: a list only counts if its author wasn't banned by the one before it and doesn't
 * owe their role to a banned member. New bans only last if `isTrusted` accepts the list.
 */
function judgeInOrder(
  pass: FoldPass,
  passWithout: ReturnType<typeof rolesWithout>,
  links: readonly EditionLink[],
  isTrusted: (link: EditionLink) => boolean = () => true,
): JudgedLists {
  const { hints } = pass.source;
  const lists = new Map<EditionLink, readonly Pubkey[]>();
  const vouched = new Set<EditionLink>();
  let bannedLast: ReadonlySet<Pubkey> = new Set();
  /** Members banned by any list of the previous version. */
  let inForce: ReadonlySet<Pubkey> = new Set(hints.banned);
  const isBanned = ({ author }: EditionLink) => bannedLast.has(author) || hints.banned?.has(author) === true;
  for (const rivals of byVersion(links).toReversed()) {
    const judge = judgeOf(passWithout(bannedLast));
    for (const link of rivals) if (judge.isVouchedFor(link)) vouched.add(link);
    const counted = rivals.filter((link) => judge.mayWrite(link) && (vouched.has(link) || !isBanned(link)));
    const [first] = counted.toSorted((a, b) => pass.rankOf(a.author) - pass.rankOf(b.author));
    if (!first) continue;
    // A ban lasts until a list omits the member, even if the authors of later lists have no right to that ban.
    const named = counted.map(({ edition }) => new Set(readTargets(edition)));
    const kept = new Set([...inForce].filter((member) => named.every((members) => members.has(member))));
    for (const link of counted) lists.set(link, judge.targetsOf(link, kept));
    const lastingBansOf = (link: EditionLink): readonly Pubkey[] =>
      isTrusted(link) ? (lists.get(link) ?? []) : [...kept];
    inForce = new Set(counted.flatMap(lastingBansOf));
    bannedLast = bannedBy(lists.get(first));
  }
  return { lists, counts: (link) => lists.has(link) && (vouched.has(link) || !isBanned(link)) };
}

export const bannedBy = (targets: readonly Pubkey[] = []): ReadonlySet<Pubkey> =>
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
    targetsOf: (link: EditionLink, kept: ReadonlySet<Pubkey>): readonly Pubkey[] =>
      readTargets(link.edition)?.filter((member) => kept.has(member) || mayBan(link, member)) ?? [],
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
