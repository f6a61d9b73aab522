import type { QueryClient } from '@tanstack/react-query';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { groupMessagesKey } from '../messages/message-keys.ts';
import { addEvents } from '../messages/room-events.ts';
import { GROUP_ROOM } from '../messages/room-kinds.ts';

const TIMEOUT_MS = 8_000;

interface Sources {
  readonly nostr: Pick<RelayPool, 'relay'>;
  readonly queryClient: QueryClient;
}

/** Fetches the newest messages of the group in this path while its page is still loading. Never rejects. */
export async function prefetchLaunchedGroup({ nostr, queryClient }: Sources, path: string): Promise<void> {
  const route = parseRoutePath(path.split(/[?#]/, 1)[0] ?? '');
  if (route?.kind !== 'nip29' || !route.groupId) return;
  const { groupId, relayUrl } = route;
  const filter = { kinds: GROUP_ROOM.messages, '#h': [groupId], limit: GROUP_ROOM.pageSize };
  try {
    const events = await nostr.relay(relayUrl).query([filter], { timeoutMs: TIMEOUT_MS });
    addEvents(queryClient, groupMessagesKey(relayUrl, groupId), events);
  } catch {
    // The page tries again, and reports when the relay can't be reached.
  }
}
