import { usePinnedDms } from '#src/accounts/lists/follows/use-chosen-conversations.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { useConversationLists } from '#src/dm/ui/list/use-conversation-lists.ts';
import { useNamesAhead } from '#src/dm/ui/people/use-names-ahead.ts';
import { listSharePeers, type SharePeer } from './list-share-peers.ts';

/** Private conversations with a single person. Pinned ones first, then the latest. */
export function useSharePeers(): readonly (SharePeer & { readonly isMediaHeld: boolean })[] {
  const isOff = useSetting('dmsDisabled');
  const { pinned } = usePinnedDms();
  const { isMediaHeld, known } = useConversationLists(undefined);
  const peers = isOff
    ? []
    : listSharePeers(
        known.map(({ key }) => key),
        pinned,
      );
  useNamesAhead(peers.map(({ key }) => key));
  return peers.map((peer) => ({ ...peer, isMediaHeld: isMediaHeld(peer.key) }));
}
