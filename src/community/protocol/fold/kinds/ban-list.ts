import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { editionsOf } from '../../editions/edition-groups.ts';
import type { EditionLink } from '../../editions/edition-link.ts';
import { MAX_BANNED } from '../../editions/kind-editions.ts';
import { perEdition } from '../../editions/per-object.ts';
import { parseStringArray } from '../../json/strict-json.ts';
import { EDITION } from '../../kinds.ts';
import { hasCommunityPermission, permissionsAbovePosition } from '../../roster/member-permissions.ts';
import { canActOnMember, positionOf } from '../../roster/outranks.ts';
import { holdsAll, LOWEST_POSITION, PERMISSIONS } from '../../roster/permissions.ts';
import { tenureBitsFor } from '../../roster/tenure.ts';
import type { ControlState } from '../../types.ts';
import type { FoldPass } from '../fold-pass.ts';

const { BAN } = PERMISSIONS;

const readTargets = perEdition(({ content }) =>
  parseStringArray(content)?.map((target) => target.toLowerCase() as Pubkey),
);

/**
 * Who is banned, and since when. Whether a member is banned is up to the latest list by someone who may ban that member:
 * lower ranks neither lift a ban nor lose it when they write the list anew.
 */
export function foldBanList(pass: FoldPass): Partial<ControlState> {
  const { groups, hints, ids, owner } = pass.source;
  const { rankedRoster, roster, tenure } = pass.state;
  const links = editionsOf(groups, EDITION.banList).get(ids.banList) ?? [];

  const vouchedBits = ({ author, hash }: EditionLink, position = LOWEST_POSITION) =>
    tenureBitsFor(tenure, author, hash, position);
  const isVouchedFor = (link: EditionLink) => holdsAll(vouchedBits(link), BAN);
  const mayWriteBans = ({ author }: EditionLink): boolean => {
    if (!rankedRoster) return hasCommunityPermission(roster, author, owner, BAN);
    return author === owner || holdsAll(permissionsAbovePosition(roster, author, LOWEST_POSITION), BAN);
  };
  const rolesLet = twoKeyed((author: Pubkey, member: Pubkey) => canActOnMember(roster, author, owner, member, BAN));
  const mayBan = (link: EditionLink, member: Pubkey): boolean =>
    rolesLet(link.author, member) || (member !== owner && holdsAll(vouchedBits(link, positionOf(roster, member)), BAN));
  const lists = new Map<EditionLink, ReadonlySet<Pubkey>>();
  for (const link of links) {
    const targets = readTargets(link.edition);
    if (!targets || !(isVouchedFor(link) || (mayWriteBans(link) && pass.hasAuthority(link)))) continue;
    const actionable = targets.filter((member) => mayBan(link, member));
    lists.set(link, new Set(actionable.slice(0, MAX_BANNED).filter(isHex64)));
  }
  const isBannedBy = (newestFirst: readonly EditionLink[], member: Pubkey): boolean => {
    const decisive = newestFirst.find((link) => mayBan(link, member));
    return decisive !== undefined && lists.get(decisive)?.has(member) === true;
  };

  // Only higher ranks can ban an author, so from the top down each is judged by lists that are known to count.
  const refused = new Set(hints.banned);
  const counts = (link: EditionLink) => lists.has(link) && (!refused.has(link.author) || isVouchedFor(link));
  const authors = [...new Set([...lists.keys()].map(({ author }) => author))];
  for (const author of authors.sort((a, b) => pass.rankOf(a) - pass.rankOf(b))) {
    if (isBannedBy(links.filter(counts), author)) refused.add(author);
  }

  const candidates = pass.candidatesOf(EDITION.banList, ids.banList, links, counts);
  const head = pass.pickHead(candidates, counts);
  const valid = candidates.filter(counts);
  const banned = new Set(head ? [] : hints.banned);
  const bannedAt = new Map(Object.entries(hints.banMarks ?? {}) as [Pubkey, number][]);
  for (const link of valid) {
    for (const member of lists.get(link) ?? []) {
      if (isBannedBy(valid, member)) banned.add(member);
      bannedAt.set(member, Math.max(link.edition.createdAt, bannedAt.get(member) ?? 0));
    }
  }
  return { banned, bannedAt };
}

/** Every list names nearly the same members as the one before it. */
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
