import { useQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { buildRoutePath, parseRoutePath, type Nip29Route } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { threadRootOrSelf } from '#src/chat/timeline/fold/thread-tags.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { VelkMessages } from '../messages/types.ts';
import { threadRootIn } from './thread-messages.ts';

const FRESH_MS = 30_000;

export interface NamedThread {
  /** Undefined when no thread is open. */
  readonly rootId: string | undefined;
  /** It can be older than all listed messages. */
  readonly root: TimelineMessage | undefined;
  /** Whether missing messages of the thread are being loaded. */
  readonly isLoading: boolean;
}

/**
 * The thread in the page's address. If the address has a reply that is also shown in the channel, this redirects to
 * that reply's thread.
 */
export function useNamedThread(
  place: Nip29Route,
  { fetchThread, raw }: Pick<VelkMessages, 'fetchThread' | 'raw'>,
): NamedThread {
  const { pathname, state } = useLocation();
  const navigate = useNavigate();
  const route = parseRoutePath(pathname);
  const isHere = route?.kind === 'nip29' && route.relayUrl === place.relayUrl && route.groupId === place.groupId;
  const named = isHere ? route.threadRoot : undefined;
  const message = raw.find(({ id }) => id === named);
  const rootId = message ? threadRootOrSelf(message).toLowerCase() : named;
  const address = rootId && rootId !== named && buildRoutePath({ ...place, threadRoot: rootId });
  useEffect(() => {
    if (address) void navigate(address, { replace: true, state });
  }, [address, navigate, state]);
  const { isLoading } = useQuery({
    queryKey: ['velk', 'thread', place.relayUrl, place.groupId, rootId],
    queryFn: async () => {
      if (rootId) await fetchThread(rootId);
      return true;
    },
    enabled: rootId !== undefined,
    staleTime: FRESH_MS,
    networkMode: 'always',
  });
  return { rootId, root: rootId ? threadRootIn(raw, rootId) : undefined, isLoading };
}
