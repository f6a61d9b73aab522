import { floorFor, isAtFloor } from '../editions/edition-floor.ts';
import type { EditionLink } from '../editions/edition-link.ts';
import type { Hex64 } from '../types.ts';
import { editionCandidates, pickEntityHead } from './edition-candidates.ts';
import type { FoldPass } from './fold-pass.ts';

/**
 * The head of an entity. If the author of its floor has lost the right to it, the head is chosen as if there were no
 * floor. "withheld": the floor's edition is missing and no edition descends from it.
 */
export function headWithRebase(
  pass: FoldPass,
  kind: string,
  entity: Hex64,
  links: readonly EditionLink[],
  admit: (link: EditionLink) => boolean,
): EditionLink | 'withheld' | undefined {
  const head = pass.pickHead(pass.candidatesOf(kind, entity, links, admit), admit);
  const floor = floorFor(pass.source.floors, entity, kind);
  if (head || !floor) return head;
  if (!links.some((link) => isAtFloor(link, floor, true))) return 'withheld';
  const query = pass.queryFor(kind, entity, links, { mode: 'filter', admit, rankOf: pass.rankOf });
  const candidates = editionCandidates(links, { ...query, floor: undefined });
  return pickEntityHead(candidates, pass, admit, pass.rankOf, true);
}
