import { compareTexts } from '#src/core/compare-texts.ts';
import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { editionsOf } from '../../editions/edition-groups.ts';
import { admitWithAncestors, type EditionLink } from '../../editions/edition-link.ts';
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
 * The first two lists may be written at the same time. Devices that have both continue that of the higher rank, so only
 * its successors may count.
 */
function withoutRivalStarts(
  links: readonly EditionLink[],
  counts: (link: EditionLink) => boolean,
  rankOf: FoldPass['rankOf'],
): readonly EditionLink[] {
  const starts = links.filter((link) => link.version === 1n && counts(link));
  if (starts.length < 2) return links;
  const [, ...rivals] = starts.toSorted((a, b) => rankOf(a.author) - rankOf(b.author) || compareTexts(a.id, b.id));
  return links.filter((link) => !rivals.includes(link));
}

/** The earlier lists without which the last one would ban other members, because its author may not ban all of them. */
function basisOf(
  head: EditionLink,
  lists: ReadonlyMap<EditionLink, readonly Pubkey[]>,
  judge: ReturnType<typeof banListJudge>,
): readonly ControlEdition[] {
  const newestFirst = [...lists.keys()].filter(({ version }) => version < head.version).toReversed();
  const bansBy = (last: EditionLink, basis: ReadonlySet<EditionLink> = new Set()) =>
    new Set(judge([last, ...newestFirst.filter((link) => basis.has(link))]).lists.get(last));
  const bans = new Set(lists.get(head));
  const basis = new Set<EditionLink>();
  for (let size = -1; size < basis.size;) {
    size = basis.size;
    const found = bansBy(head, basis);
    for (const member of new Set(readTargets(head.edition))) {
      const isBanned = bans.has(member);
      if (found.has(member) === isBanned) continue;
      // The list that banned the member, or the one that lifted the ban.
      const decides = (link: EditionLink) =>
        isBanned ? bansBy(link).has(member) : !readTargets(link.edition)?.includes(member);
      const decisive = newestFirst.find((link) => !basis.has(link) && decides(link));
      if (decisive) basis.add(decisive);
    }
  }
  return Array.from(basis, ({ edition }) => edition);
}
