// Each root of a community has a control stream. If the root has a separate control address, only staff can write to
// it.
import { deriveControlSignerKey, deriveControlStreamKey } from '../keys/stream-keys.ts';
import type { Community, HeldRoot, StreamKey } from '../types.ts';

export const currentControlStreamKey = (community: Community): StreamKey =>
  controlKeyOf(community, { epoch: community.rootEpoch, key: community.root, controlPk: community.controlPk });

export const heldControlStreamKeys = (community: Community): StreamKey[] =>
  community.heldRoots.map((root) => controlKeyOf(community, root));

function controlKeyOf(community: Community, { controlPk, epoch, key }: HeldRoot): StreamKey {
  const { controlRoot, id, rootEpoch } = community;
  if (!controlPk) return deriveControlStreamKey(key, id, epoch);
  const signer = controlRoot && epoch === rootEpoch ? deriveControlSignerKey(controlRoot, id, epoch) : undefined;
  return {
    pk: controlPk,
    // Lazy, because deriving it is the slowest step here and most old keys never decrypt anything.
    get convKey() {
      return deriveControlStreamKey(key, id, epoch).convKey;
    },
    restricted: true,
    ...(signer?.pk === controlPk && { sk: signer.sk }),
  };
}
