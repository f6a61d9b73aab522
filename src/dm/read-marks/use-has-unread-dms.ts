import { dmReadKey } from '#src/core/names/room-keys.ts';
import { useKnownPeers } from '#src/accounts/lists/follows/use-known-peers.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { useDm17Conversations } from '../conversation/use-dm17-conversations.ts';
import { useNip04Conversations } from '../legacy/use-nip04-conversations.ts';
import { arrivalTimeOf } from '../protocol/rumor.ts';

/** Whether somebody whom the person knows has written something that is unread. Requests of strangers don't count. */
export const useHasUnreadDms = (): boolean => useUnreadDmCount() > 0;

/** In how many conversations that is so. */
export function useUnreadDmCount(): number {
  const self = useCurrentUser().user?.pubkey;
  const { isKnown } = useKnownPeers();
  const { getLastRead } = useReadState();
  const legacy = useNip04Conversations().conversations.map(({ latest, mine, peer }) => ({
    key: peer,
    peers: [peer],
    mine,
    author: latest.pubkey,
    atSecs: latest.created_at,
  }));
  const dm17 = useDm17Conversations().conversations.map(({ key, latest, mine, peers }) => ({
    key,
    peers,
    mine,
    author: latest.author,
    atSecs: arrivalTimeOf(latest),
  }));
  return [...legacy, ...dm17].filter(
    ({ atSecs, author, key, mine, peers }) =>
      author !== self && atSecs > getLastRead(dmReadKey(key)) && peers.every((peer) => isKnown(peer, mine)),
  ).length;
}
