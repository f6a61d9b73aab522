import { bytesToHex } from '@noble/hashes/utils.js';
import { compareTexts } from '#src/core/compare-texts.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { ControlEdition, EditionVersion, Hex64 } from '../types.ts';
import { perEdition } from './per-object.ts';

/** An edition as used by chains and folds. Its ids are hex strings, which sort like the bytes and work as map keys. */
export interface EditionLink {
  readonly edition: ControlEdition;
  readonly author: Pubkey;
  readonly version: EditionVersion;
  readonly entity: Hex64;
  readonly hash: Hex64;
  readonly prev?: Hex64;
  /** The grant cited by the author. */
  readonly cited?: Hex64;
  /** The rumor's id. Ties are won by the smaller one. */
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

/** Groups the editions by version, keeping their order. */
export function byVersion<Link extends EditionLink>(sorted: readonly Link[]): readonly (readonly Link[])[] {
  const groups: Link[][] = [];
  for (const link of sorted) {
    const group = groups.at(-1);
    if (group?.[0]?.version === link.version) group.push(link);
    else groups.push([link]);
  }
  return groups;
}

/** A hash can have several editions, because unbound copies by other authors share it. */
export function groupByHash<Link extends EditionLink>(links: Iterable<Link>): ReadonlyMap<Hex64, readonly Link[]> {
  const groups = new Map<Hex64, Link[]>();
  for (const link of links) {
    const group = groups.get(link.hash);
    if (group) group.push(link);
    else groups.set(link.hash, [link]);
  }
  return groups;
}

/** The admitted editions and their ancestors. Returns the same array when nothing is left out. */
export function admitWithAncestors(
  editions: readonly EditionLink[],
  admit: (link: EditionLink) => boolean,
): readonly EditionLink[] {
  const admitted = editions.filter(admit);
  if (admitted.length === editions.length) return editions;
  const kept = new Set(admitted);
  const byHash = groupByHash(editions);
  // The set grows during the iteration, so ancestors of ancestors are found too.
  for (const { prev } of kept) for (const parent of (prev && byHash.get(prev)) || []) kept.add(parent);
  return kept.size === editions.length ? editions : editions.filter((link) => kept.has(link));
}

/**
 * Like `admitWithAncestors`, for editions that aren't tied to the community. Anyone can sign a copy of such an edition,
 * and both have the same hash. So editions by people who never had a role start no chain and replace no one else's.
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

/** Removes copies that share their hash with an original. */
function withoutCopies(
  editions: readonly EditionLink[],
  isOriginal: (link: EditionLink) => boolean,
): readonly EditionLink[] {
  const originals = new Set(editions.filter(isOriginal));
  if (originals.size === editions.length) return editions;
  const hashes = new Set(Array.from(originals, ({ hash }) => hash));
  return editions.filter((link) => originals.has(link) || !hashes.has(link.hash));
}
