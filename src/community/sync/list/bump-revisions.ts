import { canonicalJson } from '#src/community/protocol/writers/canonical-json.ts';
import type { CommunityList, CommunityListEntry, JoinMaterial } from './types.ts';
import { sortedById, withKeysOf } from './unite-keys.ts';

/**
 * Gives everything that differs from the relays' list a higher revision, so that it wins on all other devices.
 * Unchanged entries keep their identity.
 */
export function bumpRevisions(relayList: CommunityList, list: CommunityList): CommunityList {
  const published = new Map(relayList.entries.map(({ community_id, current }) => [community_id, current]));
  return { ...list, entries: list.entries.map((entry) => bumpEntry(entry, published.get(entry.community_id))) };
}

/** Equal for two materials that only differ in their revision. */
function materialFingerprint(material: JoinMaterial): string {
  const { rev: _, ...content } = material;
  return canonicalJson({ ...content, channels: sortedById(material.channels) });
}

function bumpEntry(entry: CommunityListEntry, published: JoinMaterial | undefined): CommunityListEntry {
  const { channel_cuts: cuts, current, seed } = entry;
  const { rev: ownRev = 0, ...united } =
    published?.root_epoch === current.root_epoch
      ? withKeysOf(withFieldsOf(current, published), published, cuts)
      : { ...current, channels: sortedById(current.channels) };
  // Never decreases: another device may have seen a higher one on a relay that isn't answering now.
  const rev = Math.max(ownRev, published ? nextRevision(published, united) : 0);
  const next = unlessSame(current, rev ? { ...united, rev } : united);
  const nextSeed = seed?.root_epoch === next.root_epoch ? unlessSame(seed, next) : seed;
  if (next === current && nextSeed === seed) return entry;
  return { ...entry, current: next, ...(nextSeed && { seed: nextSeed }) };
}

/** Adds the fields of the published material if it is for the same root. */
const withFieldsOf = (current: JoinMaterial, published: JoinMaterial): JoinMaterial =>
  published.community_root === current.community_root ? { ...published, ...current } : current;

function nextRevision(published: JoinMaterial, next: JoinMaterial): number {
  const { rev = 0 } = published;
  return materialFingerprint(published) === materialFingerprint(next) ? rev : rev + 1;
}

const unlessSame = (before: JoinMaterial, next: JoinMaterial): JoinMaterial =>
  canonicalJson(before) === canonicalJson(next) ? before : next;
