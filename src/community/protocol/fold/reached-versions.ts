import { changeLists, type EditionGroups } from '../editions/edition-groups.ts';
import type { EditionLink } from '../editions/edition-link.ts';
import type { EditionVersion } from '../types.ts';

/**
 * More versions than anyone writes, so there is always a next one: a member who takes the highest possible version can
 * be superseded a moment later.
 */
const VERSIONS_A_MS = 10n ** 8n;

export const maxVersionAt = (nowMs: number): EditionVersion => BigInt(Math.floor(nowMs)) * VERSIONS_A_MS;

/** Removes versions that can't have been reached yet. `untilMs`: when the first of them will count. */
export function reachedVersions(
  groups: EditionGroups,
  nowMs: number,
): { readonly groups: EditionGroups; readonly untilMs: number } {
  const max = maxVersionAt(nowMs);
  let untilMs = Number.POSITIVE_INFINITY;
  const isReached = ({ version }: EditionLink): boolean => {
    if (version > max) untilMs = Math.min(untilMs, Number(version / VERSIONS_A_MS) + 1);
    return version <= max;
  };
  // The newest comes first.
  const areReached = ([newest]: readonly EditionLink[]) => !newest || isReached(newest);
  const areAll = [...groups.values()].every((entities) => [...entities.values()].every(areReached));
  if (areAll) return { groups, untilMs };
  const reached = changeLists(groups, (links) => (areReached(links) ? links : links.filter(isReached)));
  return { groups: reached, untilMs };
}
