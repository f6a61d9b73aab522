import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import type { Rumor } from '#src/core/contracts/events.ts';
import { DM_SCOPE } from '#src/core/names/wire-scopes.ts';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { getDecryptedPlaintext } from '#src/core/store/plaintext-memo.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { dmPeerOf } from '../legacy/legacy-messages.ts';
import { searchDm17Messages } from '../store/search-messages.ts';
import type { DmConversationKey } from '../types.ts';

/** The messages that contain a text. */
const dmSearchKey = (pubkey = '', text = '') => ['dm17', 'search', pubkey, text] as const;

export interface DmSearchHit {
  readonly id: string;
  readonly peer: DmConversationKey;
  readonly text: string;
  /** The author's date, in unix seconds. */
  readonly createdAt: number;
}

const MAX_HITS = 500;

/**
 * The newest matching message of each conversation. Old-style messages are only searched if they have been decrypted.
 */
export function useDmSearch(query: string, nip04Events: readonly Rumor[]): ReadonlyMap<DmConversationKey, DmSearchHit> {
  const self = useCurrentUser().user?.pubkey;
  const { mutedPubkeys } = useMuteList();
  const text = query.trim();
  const { data: found = [] } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: dmSearchKey(self, text),
    queryFn: self && text ? ({ signal }) => searchDm17Messages(self, text, { limit: MAX_HITS, signal }) : skipToken,
    staleTime: 0,
    placeholderData: (before, last) => (last?.queryKey[2] === self ? before : undefined),
  });
  const queryClient = useQueryClient();
  useWireScopes((scopes) => {
    if (scopes.has(DM_SCOPE)) void queryClient.invalidateQueries({ queryKey: dmSearchKey(self, text) });
  });
  if (!self || !text) return new Map();
  const wanted = text.toLowerCase();
  const legacy = nip04Events.flatMap((event): DmSearchHit[] => {
    const peer = dmPeerOf(event, self);
    const plain = getDecryptedPlaintext(event.id);
    if (!peer || !plain?.toLowerCase().includes(wanted)) return [];
    return [{ id: event.id, peer: joinPeerKey([peer]), text: plain, createdAt: event.created_at }];
  });
  const dm17 = found.flatMap(({ author, content: text, createdAt, peers, rumorId: id }) =>
    mutedPubkeys.has(author) ? [] : { id, peer: joinPeerKey(peers), text, createdAt },
  );
  const newest = new Map<DmConversationKey, DmSearchHit>();
  for (const hit of [...legacy, ...dm17]) {
    if (hit.createdAt > (newest.get(hit.peer)?.createdAt ?? -1)) newest.set(hit.peer, hit);
  }
  return newest;
}
