import { useQuery } from '@tanstack/react-query';
import { useContext } from 'react';
import { useSettings } from '#src/core/config/use-setting.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { useMuteList } from '../mutes/use-mute-list.ts';
import { pickNewestReplaceable, queryStoreByAuthor } from '../own/editions.ts';
import { FOLLOW_LIST_KIND } from './follow-list.ts';
import { findKnownPeers, isTrueOfPeers, NO_PEERS } from './known-peers.ts';
import { StartedConversationsContext } from './started-conversations.ts';
import { useFollowList } from './use-follow-list.ts';

/** The follow list as stored on this device. */
const storedFollowListKey = (pubkey = '') => ['contact-list-stored', pubkey] as const;

/** The users whom the signed-in account knows, and how reliable that information is. */
export function useKnownPeers() {
  const { acceptedDms, pinnedDms } = useSettings(['acceptedDms', 'pinnedDms']);
  const conversations = useContext(StartedConversationsContext);
  const mutes = useMuteList();
  const follows = useFollowList();
  const stored = useStoredFollowList(follows.isLoading);
  const peers = mutes.ready
    ? findKnownPeers({
        followed: follows.data?.pubkeys ?? [],
        accepted: acceptedDms,
        pinned: pinnedDms,
        conversations: conversations.entries,
        muted: mutes.mutedPubkeys,
      })
    : NO_PEERS;
  const known = new Set(peers.knownPeers);
  const isWaiting = !conversations.ready || !mutes.ready;
  const isChosen = (pubkey: string, mine: boolean): boolean =>
    !mutes.mutedPubkeys.has(pubkey) && (mine || known.has(pubkey));
  const isKnown = (pubkey: string, mine: boolean): boolean =>
    isChosen(pubkey, mine) || (!mutes.mutedPubkeys.has(pubkey) && conversations.fellows.has(pubkey));
  return {
    ...peers,
    /** `mine`: whether this account started the conversation with them. */
    isKnown,
    isKnownConversation: (members: readonly string[], mine: boolean): boolean =>
      isTrueOfPeers(members, mutes.mutedPubkeys, (pubkey) => isKnown(pubkey, mine)),
    /**
     * Known for another reason than a shared community, which anyone can join. Media of these users loads
     * automatically.
     */
    isChosen,
    isChosenConversation: (members: readonly string[], mine: boolean): boolean =>
      isTrueOfPeers(members, mutes.mutedPubkeys, (pubkey) => isChosen(pubkey, mine)),
    /** Also known, but there can be thousands of them, so don't query relays for each. */
    fellows: conversations.fellows,
    isLoading: follows.isLoading || isWaiting,
    /** If this device has no follow list at all, there is nothing to wait for before rendering. */
    displayLoading: (follows.isLoading && stored !== null) || isWaiting,
    authoritativeReady: follows.data?.wireReady === true && conversations.ready && mutes.wireReady,
    configurationReady:
      (follows.data?.wireReady === true || Boolean(follows.data?.event)) && conversations.ready && mutes.configReady,
  };
}

/** The stored list while the relays are being queried; null if there is none. */
function useStoredFollowList(isWanted: boolean) {
  const pubkey = useContext(CurrentUserContext).user?.pubkey ?? '';
  const eventStore = useEventStore();
  const { data } = useQuery({
    queryKey: storedFollowListKey(pubkey),
    queryFn: async ({ signal }) => {
      const { events } = await queryStoreByAuthor(eventStore, pubkey, [FOLLOW_LIST_KIND], signal);
      return pickNewestReplaceable(events, pubkey, FOLLOW_LIST_KIND) ?? null;
    },
    enabled: isWanted && pubkey !== '',
    staleTime: Infinity,
  });
  return data;
}
