import { storeHead } from '../../editions/edition-floor.ts';
import { foldRankedRoster, isRankedRoster } from '../../roster/fold-ranked-roster.ts';
import type { ControlState } from '../../types.ts';
import type { FoldPass } from '../fold-pass.ts';
import { settleLegacyRoster } from './legacy-roster.ts';

/** Determines who holds which role. Runs first, because all other kinds depend on it. */
export function foldRoster(pass: FoldPass): Partial<ControlState> {
  const { excluded, incomplete, source } = pass;
  if (!isRankedRoster(source)) return { roster: settleLegacyRoster(pass) };
  const { gapped, heads, isComplete, roster, tenure } = foldRankedRoster(source, excluded);
  for (const { link, rebased } of heads.values()) storeHead(pass, link, rebased);
  for (const entity of gapped) incomplete.add(entity);
  return {
    roster,
    tenure,
    rankedRoster: true,
    everyoneServed: heads.has(source.ids.everyone),
    rosterComplete: isComplete,
  };
}
