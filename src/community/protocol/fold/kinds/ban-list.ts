import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { editionsOf } from '../../editions/edition-groups.ts';
import { admitWithAncestors, byVersion, type EditionLink, groupByHash } from '../../editions/edition-link.ts';
import { perObject } from '../../editions/per-object.ts';
import { EDITION } from '../../kinds.ts';
import type { ControlEdition, ControlState } from '../../types.ts';
import type { FoldPass } from '../fold-pass.ts';
import { bannedBy, banListJudge, readTargets } from './judge-ban-lists.ts';

/**
 * Determines who is banned, and since when. The latest list counts, as far as its author may ban the members on it or
 * they were banned before.
 */
export function foldBanList(pass: FoldPass): Partial<ControlState> {
  const { groups, hints, ids } = pass.source;
  const links = editionsOf(groups, EDITION.banList).get(ids.banList) ?? [];
  const judge = banListJudge(pass);
  const { counts, lists } = judge(links);
  const eligible = withoutRivalStarts(links, counts, pass.rankOf);
  const head = pass.pickHead(pass.candidatesOf(EDITION.banList, ids.banList, eligible, counts), counts);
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
  if (!head) return { banned: new Set(hints.banned), bannedAt };
  return { banned: bannedBy(lists.get(head)), bannedAt, banBasis: basisOf(head, lists, judge) };
}

/**
 * Several members may write a first list at the same time, but only the successors of one can count. Picks the one that
 * led to the newest list, since the ranks of the first lists' authors can change, and some may have been banned.
 */
function withoutRivalStarts(
  links: readonly EditionLink[],
  counts: (link: EditionLink) => boolean,
  rankOf: FoldPass['rankOf'],
): readonly EditionLink[] {
  const starts = new Set(links.filter(isStart));
  if (starts.size < 2) return links;
  const byHash = groupByHash(links);
  const visited = new Set<EditionLink>();
  for (const rivals of byVersion(links.filter(counts))) {
    for (const newest of rivals.toSorted((a, b) => rankOf(a.author) - rankOf(b.author))) {
      let link: EditionLink | undefined = newest;
      while (link && !visited.has(link)) {
        const { hash, prev, version }: EditionLink = link;
        if (starts.has(link)) return links.filter((other) => !starts.has(other) || other.hash === hash);
        visited.add(link);
        link = byHash.get(prev ?? '')?.find((parent) => parent.version === version - 1n);
      }
    }
  }
  return links;
}

const isStart = ({ prev, version }: EditionLink): boolean => version === 1n && prev === undefined;

/** Usually one or two are needed. More would slow down each fold. */
const MAX_BASIS = 32;

/** The earlier lists without which the last one would ban other members, because its author may not ban all of them. */
function basisOf(
  head: EditionLink,
  lists: ReadonlyMap<EditionLink, readonly Pubkey[]>,
  judge: ReturnType<typeof banListJudge>,
): readonly ControlEdition[] {
  const newestFirst = [...lists.keys()].filter(({ version }) => version < head.version).toReversed();
  const judgeOn = (last: EditionLink, basis: ReadonlySet<EditionLink> = new Set()) =>
    judge([last, ...newestFirst.filter((link) => basis.has(link))]).lists;
  const bansAlone = perObject((link: EditionLink) => new Set(judgeOn(link).get(link)));
  const bans = new Set(lists.get(head));
  const isNamed = ({ edition }: EditionLink, member: Pubkey) => readTargets(edition)?.includes(member) === true;
  const basis = new Set<EditionLink>();
  /** The next list that is needed. */
  const findDecisive = (): EditionLink | undefined => {
    const judged = judgeOn(head, basis);
    const left = newestFirst.filter((link) => !basis.has(link));
    // The author was banned by an earlier list, so the one that lifted this ban is needed too.
    const barred = [head, ...basis].find((link) => !judged.has(link) && !bans.has(link.author));
    const pardon = barred && left.find((link) => link.version < barred.version && !isNamed(link, barred.author));
    if (pardon) return pardon;
    const found = new Set(judged.get(head));
    for (const member of new Set(readTargets(head.edition))) {
      const isBanned = bans.has(member);
      if (found.has(member) === isBanned) continue;
      const decisive = left.find((link) => (isBanned ? bansAlone(link).has(member) : !isNamed(link, member)));
      if (decisive) return decisive;
    }
    return undefined;
  };
  for (let link = findDecisive(); link && basis.size < MAX_BASIS; link = findDecisive()) basis.add(link);
  return Array.from(basis, ({ edition }) => edition);
}
