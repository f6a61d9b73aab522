import { useEffect } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { awaitHistories } from './unfinished-histories.ts';

/** For a screen that shows what the device has, and is better with all of it. */
export function useAwaitedHistories(channelIds: readonly ChannelId[]): void {
  const key = channelIds.join();
  useEffect(() => (key ? awaitHistories(key.split(',') as ChannelId[]) : undefined), [key]);
}
