import type { QueryClient } from '@tanstack/react-query';
import { readCachedGroupList } from '#src/accounts/lists/groups/group-list-copy.ts';
import { namesServer } from '#src/accounts/lists/groups/group-list.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { groupMessagesKey } from '../messages/message-keys.ts';
import { addEvents } from '../messages/room-events.ts';
import { GROUP_ROOM } from '../messages/room-kinds.ts';

const TIMEOUT_MS = 8_000;

interface Sources {
  readonly nostr: Pick<RelayPool, 'relay'>;
  readonly queryClient: QueryClient;
  /** The signed-in account's public key. */
  readonly self: string | undefined;
}

/** Fetches the newest messages of a joined group while its page is still loading. Never rejects. */
export async function prefetchLaunchedGroup({ nostr, queryClient, self }: Sources, path: string): Promise<void> {
  const route = parseRoutePath(path.split(/[?#]/, 1)[0] ?? '');
  if (route?.kind !== 'nip29' || !route.groupId) return;
  const { groupId, relayUrl } = route;
  const list = self && (await readCachedGroupList(self).catch(() => undefined));
  // Any app can open a link to a group.
  if (!list || !namesServer(list, relayUrl)) return;
  const filter = { kinds: GROUP_ROOM.messages, '#h': [groupId], limit: GROUP_ROOM.pageSize };
  try {
    const events = await nostr.relay(relayUrl).query([filter], { timeoutMs: TIMEOUT_MS });
    addEvents(queryClient, groupMessagesKey(relayUrl, groupId), events);
  } catch {
    // The page tries again, and reports when the relay can't be reached.
  }
}
