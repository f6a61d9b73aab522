import type { Pubkey } from '#src/core/contracts/ids.ts';
import { editionsOf, filterEditions } from '../editions/edition-groups.ts';
import { EDITION } from '../kinds.ts';
import { isTenureServed } from '../roster/tenure.ts';
import { FoldPass } from './fold-pass.ts';
import { foldRoster } from './kinds/roster.ts';

const ROSTER_KINDS = [EDITION.legacyRole, EDITION.role, EDITION.grant, EDITION.tenure];

/**
 * Computes the roles without what certain members have written about them. Those members keep their own rank, so that
 * no one below it can act on them.
 */
export function rolesWithout(pass: FoldPass): (members: ReadonlySet<Pubkey>) => FoldPass {
  const { excluded, source } = pass;
  const writers = new Set<Pubkey>();
  for (const kind of ROSTER_KINDS) {
    for (const links of editionsOf(source.groups, kind).values()) for (const { author } of links) writers.add(author);
  }
  const known = new Map<string, FoldPass>();
  return (members) => {
    const left = [...members].filter((member) => writers.has(member) && !excluded.has(member)).toSorted();
    if (left.length === 0) return pass;
    const name = left.join();
    let without = known.get(name);
    if (!without) known.set(name, (without = foldWithout(pass, new Set([...excluded, ...left]))));
    return without;
  };
}

function foldWithout({ source, state: { roster, tenure } }: FoldPass, excluded: ReadonlySet<Pubkey>): FoldPass {
  const working = filterEditions(
    source.groups,
    ({ author, hash }) => !excluded.has(author) || isTenureServed(tenure, author, hash),
  );
  const pass = new FoldPass(source, working, excluded);
  pass.state = { ...pass.state, ...foldRoster(pass) };
  const own = roster.grants.filter(({ member }) => excluded.has(member));
  const others = pass.state.roster.grants.filter(({ member }) => !excluded.has(member));
  pass.state = { ...pass.state, roster: { ...pass.state.roster, grants: [...others, ...own] } };
  return pass;
}
