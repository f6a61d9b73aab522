// What was last registered on this device. Parts of the watch list that are still loading keep their previous entries.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { readLocalObject, writeLocal } from '#src/core/local-storage.ts';
import { PUSH_LAST_SET_KEY } from '#src/core/names/storage-keys.ts';
import { isRecord } from '#src/core/shapes.ts';
import type { PushPlanes } from '../../config/types.ts';
import type { PushWatch } from '../watches/types.ts';
import { pushWatchPlane } from '../watches/watch-plane.ts';

/** Empty if another account was registered. */
export function readLastPushSet(pubkey: Pubkey): readonly PushWatch[] {
  const stored = readLocalObject(PUSH_LAST_SET_KEY);
  return stored?.pubkey === pubkey && Array.isArray(stored.watches) ? stored.watches.filter(isWatch) : [];
}

export function writeLastPushSet(pubkey: Pubkey, watches: readonly PushWatch[]): void {
  const kept = watches.map(({ id, relays, filter }) => ({ id, relays, filter }));
  writeLocal(PUSH_LAST_SET_KEY, JSON.stringify({ pubkey, watches: kept }));
}

/** Whether this device is currently registered, for any account. */
export const isPushSetKnown = (): boolean => readLocalObject(PUSH_LAST_SET_KEY) !== undefined;

export const clearLastPushSet = (): void => void writeLocal(PUSH_LAST_SET_KEY, null);

export function carryOverUnreadyPlanes(
  specs: readonly PushWatch[],
  last: readonly PushWatch[],
  planes: PushPlanes,
): PushWatch[] {
  const ids = new Set(specs.map(({ id }) => id));
  const carried = last.filter(({ id }) => {
    const plane = pushWatchPlane(id);
    return plane !== undefined && !planes[plane] && !ids.has(id);
  });
  return [...specs, ...carried];
}

const isWatch = (value: unknown): value is PushWatch =>
  isRecord(value) && typeof value.id === 'string' && Array.isArray(value.relays) && isRecord(value.filter);
