import { useEffect, useEffectEvent } from 'react';
import { useListAccess } from '../own/use-list-access.ts';
import { finishBlocks } from './change-block.ts';

/** Publishes blocks of an earlier visit that ended too soon. */
export function UnfinishedBlocks(): null {
  const access = useListAccess();
  const finish = useEffectEvent(() => {
    if (access) void finishBlocks(access);
  });
  const relays = access?.relays.join();
  useEffect(() => finish(), [relays]);
  return null;
}
