import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent } from 'react';
import { useListAccess } from '../own/use-list-access.ts';
import { finishBlocks } from './change-block.ts';
import { MUTE_LISTS_KEY } from './load-mute-list.ts';
import { showMuteList } from './show-mute-list.ts';

/** Publishes blocks of an earlier visit that ended too soon. */
export function UnfinishedBlocks(): null {
  const access = useListAccess();
  const queryClient = useQueryClient();
  const finish = useEffectEvent(async () => {
    if (!access) return;
    await finishBlocks(access, async (pubkeys) => {
      await showMuteList(queryClient, access, pubkeys);
      void queryClient.invalidateQueries({ queryKey: MUTE_LISTS_KEY });
    });
  });
  const relays = access?.relays.join();
  useEffect(() => void finish(), [relays]);
  return null;
}
