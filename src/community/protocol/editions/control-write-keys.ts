import { deriveControlSignerKey } from '../keys/stream-keys.ts';
import type { DerivedStreamKey } from '../keys/stream-key-memo.ts';
import type { Community, HeldRoot, StreamKey } from '../types.ts';
import { currentControlStreamKey } from './control-stream-keys.ts';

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
