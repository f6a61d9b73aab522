// Finds the head of an entity whose editions form one chain, in which each names the hash of the previous version.
import type { EditionVersion, Hex64 } from '../types.ts';
import { byVersion, type EditionLink, oldestFirst } from './edition-link.ts';

export interface ChainWalk {
  readonly head?: EditionLink;
  /** Whether editions are missing: some couldn't be reached from the start of the chain. */
  readonly gap: boolean;
  /** Whether the walk began at the floor or at a first version. */
  readonly anchored: boolean;
  readonly reached: readonly EditionLink[];
}

/** For cases that need no chain: the highest version; of several, the one with the smallest id. */
export function latestEditionIndex(links: readonly EditionLink[], minVersion = 0n): number | undefined {
  let best: number | undefined;
  links.forEach(({ id, version }, index) => {
    const leader = best === undefined ? undefined : links[best];
    const wins = !leader || version > leader.version || (version === leader.version && id < leader.id);
    if (version >= minVersion && wins) best = index;
  });
  return best;
}

/**
 * Follows the chain from the floor, or from the first version. `mayAnchor` admits rivals of a floor whose edition is
 * not among the links; if it is, all rivals take part. Editions that fail `counts` can only be built on.
 */
export function chooseEditionHead(
  links: readonly EditionLink[],
  floorVersion = 0n,
  floorHash?: Hex64,
  mayAnchor: (link: EditionLink) => boolean = () => false,
  counts: (link: EditionLink) => boolean = () => true,
): ChainWalk {
  const groups = byVersion(links.filter(({ version }) => version >= floorVersion).toSorted(oldestFirst));
  if (groups.length === 0) return { gap: false, anchored: false, reached: [] };
  if (floorVersion > 0n && floorHash !== undefined) return walkFromFloor(groups, floorVersion, floorHash, mayAnchor);
  return walkFromStart(groups, floorVersion, counts);
}

type Versions = readonly (readonly EditionLink[])[];

function walkFromStart(versions: Versions, floorVersion: EditionVersion, counts: (link: EditionLink) => boolean) {
  const [first = []] = versions;
  const starts = first.filter(({ prev, version }) => floorVersion === 0n && version === 1n && prev === undefined);
  const [winner] = starts;
  if (!winner || starts.length === 1 || counts(winner)) return walkFrom(versions, winner);
  // A member who has lost the right to write can re-sign a first version until its id is the smallest. So the start
  // with the longest chain wins.
  const seen = new Set<Hex64>();
  const distinct = starts.filter(({ hash }) => !seen.has(hash) && seen.add(hash));
  const walks = distinct.map((start) => walkFrom(versions, start));
  return walks.reduce((best, walk) => (heightOf(walk) > heightOf(best) ? walk : best));
}

const heightOf = ({ head }: ChainWalk): EditionVersion => head?.version ?? 0n;

/** Without an anchor, starts from the lowest version available. */
function walkFrom([first = [], ...later]: Versions, anchor: EditionLink | undefined): ChainWalk {
  let frontier: readonly EditionLink[] = anchor ? [anchor] : first.slice(0, 1);
  const reached = [...frontier];
  let gap = !anchor;
  for (const group of later) {
    const next = childrenOf(frontier, group);
    gap ||= next.length === 0;
    if (next.length === 0) break;
    reached.push(...next);
    frontier = next;
  }
  return { head: frontier[0], gap, anchored: anchor !== undefined, reached };
}

function walkFromFloor(
  groups: Versions,
  floorVersion: EditionVersion,
  floorHash: Hex64,
  mayAnchor: (link: EditionLink) => boolean,
): ChainWalk {
  const isFloor = ({ hash, version }: EditionLink) => version === floorVersion && hash === floorHash;
  const isFloorHeld = groups[0]?.some(isFloor) ?? false;
  const reached: EditionLink[] = [];
  let frontier: readonly EditionLink[] = [];
  for (const group of groups) {
    const children = new Set(childrenOf(frontier, group));
    const isAdmitted = (link: EditionLink): boolean => {
      if (link.version === floorVersion) return isFloor(link) || isFloorHeld || mayAnchor(link);
      return children.has(link) || (link.version === floorVersion + 1n && link.prev === floorHash);
    };
    const admitted = group.filter(isAdmitted);
    reached.push(...admitted);
    frontier = admitted;
  }
  const top = reached.at(-1)?.version;
  return {
    head: reached.find(({ version }) => version === top),
    gap: groups.at(-1)?.[0]?.version !== top,
    anchored: reached.length > 0,
    reached,
  };
}

/** The editions of the next version that name one of the parents as their predecessor. */
function childrenOf(parents: readonly EditionLink[], next: readonly EditionLink[]): readonly EditionLink[] {
  if (parents[0]?.version !== (next[0]?.version ?? 0n) - 1n) return [];
  const hashes = new Set(parents.map(({ hash }) => hash));
  return next.filter(({ prev }) => prev !== undefined && hashes.has(prev));
}
