import { useEffect } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { awaitHistories } from './unfinished-histories.ts';

/** For screens that show stored messages and benefit from a complete history. */
export function useAwaitedHistories(channelIds: readonly ChannelId[]): void {
  const key = channelIds.join();
  useEffect(() => (key ? awaitHistories(key.split(',') as ChannelId[]) : undefined), [key]);
}
