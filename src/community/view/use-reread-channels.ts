// Lists that combine all channels of a community read all of them once. After that, only channels that have changed are
// read again.
import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { lazyModule } from '#src/core/waves.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import type { ChannelQuery } from './reread-channels.ts';

const loadRereading = lazyModule('following', () => import('./reread-channels.ts'));

export function useRereadChannels<Value>(channelIds: readonly ChannelId[], query: ChannelQuery<Value>): void {
  const { queryKey } = query;
  const queryClient = useQueryClient();
  useWireScopes((scopes) => {
    const changed = channelIds.filter((id) => scopes.has(channelScope(id)));
    if (changed.length === 0) return;
    loadRereading().then(
      ({ rereadChannels }) => rereadChannels(queryClient, query, changed),
      () => {}, // The next change tries again.
    );
  });
  // Changes that arrive while this isn't mounted are read at the next visit.
  useEffect(
    () => () => void queryClient.invalidateQueries({ queryKey, exact: true, refetchType: 'none' }),
    [queryClient, queryKey],
  );
}
