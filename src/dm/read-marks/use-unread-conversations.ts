import { dmReadKey } from '#src/core/names/room-keys.ts';
import { useKnownPeers } from '#src/accounts/lists/follows/use-known-peers.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { useDm17Conversations } from '../conversation/use-dm17-conversations.ts';
import { joinPeerKey } from '../conversation-key.ts';
import { useNip04Conversations } from '../legacy/use-nip04-conversations.ts';
import { arrivalTimeOf } from '../protocol/rumor.ts';
import { useClosedDms } from '../side/use-closed-dms.ts';
import type { DmConversationKey } from '../types.ts';

/** Goes through all conversations, so only the service should use it; components use `useUnreadDms`. Newest first. */
export function useUnreadConversations(): readonly DmConversationKey[] {
  const self = useCurrentUser().user?.pubkey;
  const { isKnownConversation } = useKnownPeers();
  const { getLastRead } = useReadState();
  const { isClosed } = useClosedDms();
  const legacy = useNip04Conversations().conversations.map(({ latest, mine, peer }) => ({
    key: joinPeerKey([peer]),
    peers: [peer],
    mine,
    author: latest.pubkey,
    id: latest.id,
    atSecs: latest.created_at,
  }));
  const dm17 = useDm17Conversations().conversations.map(({ key, latest, mine, peers }) => ({
    key,
    peers,
    mine,
    author: latest.author,
    id: latest.rumorId,
    atSecs: arrivalTimeOf(latest),
  }));
  const unread = [...legacy, ...dm17].filter(
    ({ atSecs, author, id, key, mine, peers }) =>
      author !== self &&
      atSecs > getLastRead(dmReadKey(key)) &&
      isKnownConversation(peers, mine) &&
      // A closed conversation isn't in the list, so the user couldn't find out what a badge refers to.
      !isClosed(key, { id, created_at: atSecs }),
  );
  // The same person can have both old-style and new messages.
  return [...new Set(unread.toSorted((a, b) => b.atSecs - a.atSecs).map(({ key }) => key))];
}
