// Each root of a community has a control stream. Where it has a control address of its own, only staff write there.
import { deriveControlSignerKey, deriveControlStreamKey } from '../keys/stream-keys.ts';
import type { DerivedStreamKey } from '../keys/stream-key-memo.ts';
import type { Community, HeldRoot, StreamKey } from '../types.ts';

export const currentControlStreamKey = (community: Community): StreamKey =>
  controlKeyOf(community, { epoch: community.rootEpoch, key: community.root, controlPk: community.controlPk });

export const heldControlStreamKeys = (community: Community): StreamKey[] =>
  community.heldRoots.map((root) => controlKeyOf(community, root));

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
    convKey: derived.convKey,
    restricted: true,
    ...(signer?.pk === controlPk && { sk: signer.sk }),
  };
}
