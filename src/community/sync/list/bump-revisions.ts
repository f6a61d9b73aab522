import { canonicalJson } from '#src/community/protocol/writers/canonical-json.ts';
import type { CommunityList, CommunityListEntry, JoinMaterial } from './types.ts';
import { sortedById, withKeysOf } from './unite-keys.ts';

/**
 * Whatever differs from the list that the relays hold gets a revision above theirs, so that it wins on every other
 * device. Entries that stay as they are keep their identity.
 */
export function bumpRevisions(relayList: CommunityList, list: CommunityList): CommunityList {
  const published = new Map(relayList.entries.map(({ community_id, current }) => [community_id, current]));
  return { ...list, entries: list.entries.map((entry) => bumpEntry(entry, published.get(entry.community_id))) };
}

/** Says whether two materials are the same but for their revision. */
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
  // Never lower: another device may have seen the higher one on a relay that does not answer now.
  const rev = Math.max(ownRev, published ? nextRevision(published, united) : 0);
  const next = unlessSame(current, rev ? { ...united, rev } : united);
  const nextSeed = seed?.root_epoch === next.root_epoch ? unlessSame(seed, next) : seed;
  if (next === current && nextSeed === seed) return entry;
  return { ...entry, current: next, ...(nextSeed && { seed: nextSeed }) };
}

/** What the published material says beside, as long as it is about the same root. */
const withFieldsOf = (current: JoinMaterial, published: JoinMaterial): JoinMaterial =>
  published.community_root === current.community_root ? { ...published, ...current } : current;

function nextRevision(published: JoinMaterial, next: JoinMaterial): number {
  const { rev = 0 } = published;
  return materialFingerprint(published) === materialFingerprint(next) ? rev : rev + 1;
}

const unlessSame = (before: JoinMaterial, next: JoinMaterial): JoinMaterial =>
  canonicalJson(before) === canonicalJson(next) ? before : next;
