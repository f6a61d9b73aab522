import { bytesToHex } from '@noble/hashes/utils.js';
import { compareTexts } from '#src/core/compare-texts.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ControlEdition, EditionVersion, Hex64 } from '../types.ts';
import { perEdition } from './per-object.ts';

/** An edition as chains and folds look at it: with its ids as text, which sorts as the bytes do and is a map's key. */
export interface EditionLink {
  readonly edition: ControlEdition;
  readonly author: Pubkey;
  readonly version: EditionVersion;
  readonly entity: Hex64;
  readonly hash: Hex64;
  readonly prev?: Hex64;
  /** The grant that the author cites. */
  readonly cited?: Hex64;
  /** The rumor's id. Between equals the smaller one wins. */
  readonly id: Hex64;
}

export const linkOf: (edition: ControlEdition) => EditionLink = perEdition((edition) => ({
  edition,
  author: edition.author,
  version: edition.version,
  entity: bytesToHex(edition.entityId),
  hash: bytesToHex(edition.selfHash),
  prev: edition.prevHash && bytesToHex(edition.prevHash),
  cited: edition.authority && bytesToHex(edition.authority.entityId),
  id: bytesToHex(edition.rumorId),
}));

function compareVersions(a: EditionLink, b: EditionLink): number {
  if (a.version === b.version) return 0;
  return a.version < b.version ? -1 : 1;
}

export const newestFirst = (a: EditionLink, b: EditionLink): number =>
  compareVersions(b, a) || compareTexts(a.id, b.id);
export const oldestFirst = (a: EditionLink, b: EditionLink): number =>
  compareVersions(a, b) || compareTexts(a.id, b.id);

/** The editions of each version, in the order in which they come. */
export function byVersion<Link extends EditionLink>(sorted: readonly Link[]): readonly (readonly Link[])[] {
  const groups: Link[][] = [];
  for (const link of sorted) {
    const group = groups.at(-1);
    if (group?.[0]?.version === link.version) group.push(link);
    else groups.push([link]);
  }
  return groups;
}

/** Unbound copies of an edition by other authors have its hash too. */
export function groupByHash<Link extends EditionLink>(links: Iterable<Link>): ReadonlyMap<Hex64, readonly Link[]> {
  const groups = new Map<Hex64, Link[]>();
  for (const link of links) {
    const group = groups.get(link.hash);
    if (group) group.push(link);
    else groups.set(link.hash, [link]);
  }
  return groups;
}

/** The admitted editions and those on which they build. The same list when nothing is left out. */
export function admitWithAncestors(
  editions: readonly EditionLink[],
  admit: (link: EditionLink) => boolean,
): readonly EditionLink[] {
  const admitted = editions.filter(admit);
  if (admitted.length === editions.length) return editions;
  const kept = new Set(admitted);
  const byHash = groupByHash(editions);
  // The set grows while it is walked, so ancestors of ancestors are found too.
  for (const { prev } of kept) for (const parent of (prev && byHash.get(prev)) || []) kept.add(parent);
  return kept.size === editions.length ? editions : editions.filter((link) => kept.has(link));
}

/**
 * The same where editions aren't tied to the community: then anybody can sign what another has written, and both have the
 * same hash. What comes from people who never had a role begins no chain, and takes no other's place.
 */
export function admitOriginals(
  editions: readonly EditionLink[],
  admit: (link: EditionLink) => boolean,
  hasHadRole: (link: EditionLink) => boolean,
): readonly EditionLink[] {
  const isOwn = (link: EditionLink) => admit(link) || hasHadRole(link);
  const kept = withoutCopies(withoutCopies(admitWithAncestors(editions, admit), isOwn), admit);
  const isFirst = ({ prev }: EditionLink) => prev === undefined;
  const hasStart = kept.some((link) => isFirst(link) && isOwn(link));
  return hasStart ? kept.filter((link) => !isFirst(link) || isOwn(link)) : kept;
}

/** Leaves out what has the hash of an original, and is none. */
function withoutCopies(
  editions: readonly EditionLink[],
  isOriginal: (link: EditionLink) => boolean,
): readonly EditionLink[] {
  const originals = new Set(editions.filter(isOriginal));
  if (originals.size === editions.length) return editions;
  const hashes = new Set(Array.from(originals, ({ hash }) => hash));
  return editions.filter((link) => originals.has(link) || !hashes.has(link.hash));
}
