import { useEffect, useEffectEvent, useRef } from 'react';
import type { Community } from '#src/community/protocol/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { type CommunityAccess, newestControlState } from '../community-access.ts';
import { useCommunityAccess } from '../use-community-change.ts';
import { forgetMove, notedMoves } from './channel-moves.ts';
import { syncChannelsToCategory } from './file-channels.ts';

/** Gives channels the permissions of their new category if the page was closed while they were moved. */
export function UnfinishedMoves({ community }: { readonly community: Community }): null {
  const openAccess = useCommunityAccess(community);
  const { data: state, isFetching } = useControlState(community);
  // The device may not have received the move itself yet.
  const isReady = state !== undefined && !isFetching;
  const finished = useRef<string>(undefined);
  const finish = useEffectEvent(async () => {
    if (finished.current === community.idHex) return; // Later moves are under way on this page.
    finished.current = community.idHex;
    await finishMoves(await openAccess());
  });
  useEffect(() => {
    if (isReady) finish().catch(() => {}); // The next visit tries again.
  }, [community.idHex, isReady]);
  return null;
}

export async function finishMoves(access: CommunityAccess): Promise<void> {
  const moves = await notedMoves(access);
  if (moves.length === 0) return;
  const { channels } = await newestControlState(access.community);
  for (const [channelId, categoryId] of moves) {
    const isThere = channels.get(channelId)?.metadata.category === categoryId;
    if (isThere) await syncChannelsToCategory(access, [channelId], categoryId);
    else forgetMove(access, channelId);
  }
}
