// Computes the roster of a community without ranked roles when editions may be missing.
import { bytesToHex } from '@noble/hashes/utils.js';
import { ownEntityOf } from '../../editions/edition-contents.ts';
import { editionsOf } from '../../editions/edition-groups.ts';
import { admitOriginals, type EditionLink } from '../../editions/edition-link.ts';
import { EDITION } from '../../kinds.ts';
import { foldLegacyRoster, type LegacyCandidates } from '../../roster/fold-legacy-roster.ts';
import { hasCommunityPermission } from '../../roster/member-permissions.ts';
import { PERMISSIONS } from '../../roster/permissions.ts';
import { possibleLegacyEditions } from '../../roster/possible-legacy-editions.ts';
import type { Hex64, Roster } from '../../types.ts';
import { type CandidateOptions, editionCandidates } from '../edition-candidates.ts';
import type { FoldPass } from '../fold-pass.ts';

/**
 * The permissions to write roles are only determined here, so editions by members without them are mixed in. If some
 * seem to be missing, the fold is repeated without the editions of members who, judging by the previous result, may not
 * write them.
 */
export function settleLegacyRoster(pass: FoldPass): Roster {
  const { excluded, heads, headEditions, incomplete, source, working } = pass;
  const { ids, owner } = source;

  const possible = possibleLegacyEditions({
    roles: editionsOf(working, EDITION.legacyRole),
    grants: editionsOf(working, EDITION.grant),
    ids,
    owner,
    excluded,
  });
  const isPossible = (link: EditionLink) => possible.has(link);
  const hasHadRole = ({ author }: EditionLink) =>
    author === owner || editionsOf(working, EDITION.grant).get(ids.grant(author))?.some(isPossible) === true;
  const candidatesOf = (kind: string, options?: CandidateOptions): LegacyCandidates => {
    const candidates = new Map<Hex64, readonly EditionLink[]>();
    for (const [entity, all] of editionsOf(working, kind)) {
      const links = admitOriginals(all, isPossible, hasHadRole);
      const ordered = editionCandidates(links, pass.queryFor(kind, entity, links, options));
      const entityLinks = ordered.filter((link) => ownEntityOf(link, ids) === entity);
      if (entityLinks.length > 0) candidates.set(entity, entityLinks);
    }
    return candidates;
  };
  const fold = (options?: CandidateOptions): Roster => {
    const roles = candidatesOf(EDITION.legacyRole, options);
    const grants = candidatesOf(EDITION.grant, options);
    heads.clear();
    headEditions.clear();
    return foldLegacyRoster({ roles, grants, ids, owner, excluded }, pass);
  };

  let roster = fold();
  const retried = new Set<Hex64>();
  const outcomes = new Set<string>();
  let last: string | undefined;
  while (incomplete.size > 0 || retried.size > 0) {
    const fresh = [...incomplete].filter((entity) => !retried.has(entity));
    const outcome = [...heads].map(([entity, { hash, version }]) => `${entity} ${version} ${bytesToHex(hash)}`).join();
    if (fresh.length > 0) outcomes.clear();
    else if (outcome === last) break;
    else if (outcomes.has(outcome)) {
      // The results alternate between two rosters, so the fold without any filter decides.
      incomplete.clear();
      return fold();
    }
    outcomes.add(outcome);
    last = outcome;
    for (const entity of fresh) retried.add(entity);
    incomplete.clear();
    const previous = roster;
    const admit: CandidateOptions['admit'] = ({ author, entity }) =>
      !retried.has(entity) || hasCommunityPermission(previous, author, owner, PERMISSIONS.MANAGE_ROLES);
    roster = fold({ mode: 'retry', admit });
  }
  return roster;
}
