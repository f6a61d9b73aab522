// Determines which editions of an entity may become its head, best first.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { type ChainWalk, chooseEditionHead, latestEditionIndex } from '../editions/choose-edition-head.ts';
import { type FoldedHeads, isAtFloor, storeHead } from '../editions/edition-floor.ts';
import { admitOriginals, admitWithAncestors, type EditionLink, newestFirst } from '../editions/edition-link.ts';
import { EDITION } from '../kinds.ts';
import type { EditionFloor, EditionVersion } from '../types.ts';

export interface CandidateOptions {
  /**
   * "filter": only admitted editions take part. "retry": they are only filtered if the unfiltered chain seems to have
   * gaps.
   */
  readonly mode: 'filter' | 'retry';
  readonly admit: (link: EditionLink) => boolean;
  readonly hasHadRole?: (link: EditionLink) => boolean;
  /** A smaller number is a higher rank. The owner's is the smallest. */
  readonly rankOf?: (author: Pubkey) => number;
}

export interface CandidateQuery {
  readonly floor?: EditionFloor;
  readonly owner: Pubkey;
  /** Whether the entity was carried over to a new root. Its head then counts without the previous versions. */
  readonly isCarriedOver?: boolean;
  readonly options?: CandidateOptions;
  /** Called when editions between the floor and the newest one are missing. */
  readonly onGap: () => void;
}

/** The head of the chain comes first, followed by all others that could replace it. */
export function editionCandidates(editions: readonly EditionLink[], query: CandidateQuery): readonly EditionLink[] {
  const { floor, isCarriedOver, onGap, options, owner } = query;
  const [only] = editions;
  if (only && editions.length === 1 && !floor) {
    return options?.mode === 'filter' && !options.admit(only) ? [] : editions;
  }
  let working =
    options?.mode === 'filter' ? admitOriginals(editions, options.admit, options.hasHadRole ?? (() => true)) : editions;
  const isHeld = floor !== undefined && editions.some((link) => isAtFloor(link, floor));
  const minVersion = floor?.version ?? 0n;
  // If the floor's edition is present but its author has lost the right to it, earlier versions count again.
  const isFloorRefused = isHeld && working.every(({ version }) => version < minVersion);
  if (isFloorRefused) return editionCandidates(editions, { ...query, floor: undefined });

  if (isCarriedOver) {
    const head = working[latestEditionIndex(working, minVersion) ?? -1];
    if (!head && floor) onGap();
    return ordered(head, working, minVersion);
  }

  const walk = (links: readonly EditionLink[]): ChainWalk =>
    chooseEditionHead(
      links,
      minVersion,
      floor && bytesToHex(floor.hash),
      (link) => mayReplaceFloor(link, floor, isHeld, owner, options?.rankOf),
      options?.admit,
    );
  let chain = walk(working);
  const hasGap = ({ gap, head }: ChainWalk) => floor !== undefined && (gap || !head);
  if (hasGap(chain) && options?.mode === 'retry') {
    const admitted = admitWithAncestors(editions, options.admit);
    const retried = admitted === editions ? chain : walk(admitted);
    if (retried.head && !hasGap(retried)) [working, chain] = [admitted, retried];
  }
  if (!hasGap(chain)) return ordered(chain.head, working, minVersion);
  onGap();
  return ordered(chain.anchored ? chain.head : undefined, chain.reached, minVersion);
}

function ordered(
  head: EditionLink | undefined,
  links: readonly EditionLink[],
  minVersion: EditionVersion,
): readonly EditionLink[] {
  const others = links.filter((link) => link !== head && link.version >= minVersion).toSorted(newestFirst);
  return head ? [head, ...others] : others;
}

/** Whether a rival of the floor can replace it at the same version. */
function mayReplaceFloor(
  link: EditionLink,
  floor: EditionFloor | undefined,
  isHeld: boolean,
  owner: Pubkey,
  rankOf: CandidateOptions['rankOf'],
): boolean {
  if (!floor || isHeld) return true;
  const { author, edition, id } = link;
  const isRoster = [EDITION.legacyRole, EDITION.grant, EDITION.role].some((kind) => kind === edition.vsk);
  if (isRoster && author !== owner) return false;
  if (floor.rumorId === undefined) return true;
  const lead = floor.author === undefined || !rankOf ? 0 : rankOf(author) - rankOf(floor.author);
  return lead < 0 || (lead === 0 && id < floor.rumorId);
}

/** Picks the first acceptable candidate, or one of the same version whose author ranks higher. */
export function pickEntityHead(
  candidates: readonly EditionLink[],
  folded: FoldedHeads,
  accept: (link: EditionLink) => boolean,
  rankOf: (author: Pubkey) => number,
  rebased = false,
): EditionLink | undefined {
  let head: EditionLink | undefined;
  for (const link of candidates) {
    if (head && link.version === head.version && rankOf(link.author) >= rankOf(head.author)) continue;
    if (!accept(link)) continue;
    if (head && link.version !== head.version) break;
    head = link;
  }
  if (head) storeHead(folded, head, rebased);
  return head;
}
