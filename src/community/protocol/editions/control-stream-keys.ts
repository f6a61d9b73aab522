// Each root of a community has a control stream. If the root has a separate control address, only staff can write to
// it.
import { deriveControlSignerKey, deriveControlStreamKey } from '../keys/stream-keys.ts';
import type { DerivedStreamKey } from '../keys/stream-key-memo.ts';
import type { Community, HeldRoot, StreamKey } from '../types.ts';

export const currentControlStreamKey = (community: Community): StreamKey =>
  controlKeyOf(community, { epoch: community.rootEpoch, key: community.root, controlPk: community.controlPk });

export const heldControlStreamKeys = (community: Community): StreamKey[] =>
  community.heldRoots.map((root) => controlKeyOf(community, root));

/**
 * The keys with which this member can write to a root's control address. Empty if that is restricted to staff and the
 * member wasn't on it.
 */
export function controlWriteKeysAt(community: Community, { controlPk, epoch, key: root }: HeldRoot): StreamKey[] {
  const { controlPk: _, controlRoot: __, formerControlRoots = [], ...rest } = community;
  const then = { ...rest, root, rootEpoch: epoch };
  // Before staff had separate keys, all members could write to it.
  if (!controlPk) return [currentControlStreamKey(then)];
  const present = epoch === community.rootEpoch && community.controlRoot ? [community.controlRoot] : [];
  const former = formerControlRoots.filter((held) => held.epoch === epoch).map((held) => held.key);
  return [...present, ...former]
    .map((controlRoot) => currentControlStreamKey({ ...then, controlPk, controlRoot }))
    .filter(({ sk }) => sk);
}

/** Decrypts reports to the moderators. Only available to members who hold the control root. */
export const controlKeyForCommunity = (community: Community): Uint8Array | undefined =>
  community.controlPk && currentControlStreamKey(community).sk;

/**
 * The current key, then those of all earlier control roots that this member has held, because old reports were
 * encrypted for them.
 */
export const reportKeysOf = ({ controlRoot, formerControlRoots = [], id, rootEpoch }: Community): DerivedStreamKey[] =>
  controlRoot
    ? [{ epoch: rootEpoch, key: controlRoot }, ...formerControlRoots].map(({ epoch, key }) =>
        deriveControlSignerKey(key, id, epoch),
      )
    : [];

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
