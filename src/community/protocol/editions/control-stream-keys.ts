// Each root of a community has a control stream. Where it has a control address of its own, only staff write there.
import { deriveControlSignerKey, deriveControlStreamKey } from '../keys/stream-keys.ts';
import type { DerivedStreamKey } from '../keys/stream-key-memo.ts';
import type { Community, HeldRoot, StreamKey } from '../types.ts';

export const currentControlStreamKey = (community: Community): StreamKey =>
  controlKeyOf(community, { epoch: community.rootEpoch, key: community.root, controlPk: community.controlPk });

export const heldControlStreamKeys = (community: Community): StreamKey[] =>
  community.heldRoots.map((root) => controlKeyOf(community, root));

/** With which this member can write at the control address of a root; none when it is for staff, and they were not among them. */
export function controlWriteKeysAt(community: Community, { controlPk, epoch, key: root }: HeldRoot): StreamKey[] {
  const { controlPk: _, controlRoot: __, formerControlRoots = [], ...rest } = community;
  const then = { ...rest, root, rootEpoch: epoch };
  // Before there were keys of their own for staff, everybody could write there.
  if (!controlPk) return [currentControlStreamKey(then)];
  const present = epoch === community.rootEpoch && community.controlRoot ? [community.controlRoot] : [];
  const former = formerControlRoots.filter((held) => held.epoch === epoch).map((held) => held.key);
  return [...present, ...former]
    .map((controlRoot) => currentControlStreamKey({ ...then, controlPk, controlRoot }))
    .filter(({ sk }) => sk);
}

/** Opens what members report to the moderators. Only who holds the control root has it. */
export const controlKeyForCommunity = (community: Community): Uint8Array | undefined =>
  community.controlPk && currentControlStreamKey(community).sk;

/** The present one, then all earlier ones that this member has held: some reports were sealed for those. */
export const reportKeysOf = ({ controlRoot, formerControlRoots = [], id, rootEpoch }: Community): DerivedStreamKey[] =>
  controlRoot
    ? [{ epoch: rootEpoch, key: controlRoot }, ...formerControlRoots].map(({ epoch, key }) =>
        deriveControlSignerKey(key, id, epoch),
      )
    : [];

function controlKeyOf(community: Community, { controlPk, epoch, key }: HeldRoot): StreamKey {
  const { controlRoot, id, rootEpoch } = community;
  const derived = deriveControlStreamKey(key, id, epoch);
  if (!controlPk) return derived;
  const signer = controlRoot && epoch === rootEpoch ? deriveControlSignerKey(controlRoot, id, epoch) : undefined;
  return {
    pk: controlPk,
    // Computing it takes longer than all else here, and most of the older ones open nothing.
    get convKey() {
      return derived.convKey;
    },
    restricted: true,
    ...(signer?.pk === controlPk && { sk: signer.sk }),
  };
}
