import { skipToken, useQuery } from '@tanstack/react-query';
import { useEffect, useMemo } from 'react';
import type { Rumor } from '#src/core/contracts/events.ts';
import { useKnownPeers } from '#src/accounts/lists/follows/use-known-peers.ts';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useDmAccount } from '../inbox/use-dm17-context.ts';
import { isDmSynced, markDmSynced, readNip04PullFloor, writeNip04PullFloor } from '../store/synced-marks.ts';
import type { Dm17Context } from '../types.ts';
import { decryptLegacyUnasked } from './decrypt-legacy.ts';
import { legacyConversations } from './legacy-messages.ts';
import type { PullFloors } from './legacy-source.ts';
import type { Nip04Conversations, Nip04ConversationSummary } from './types.ts';
import { useLegacyMessages } from './use-legacy-messages.ts';

/** The texts of the newest old-style messages. */
const legacyPreviewsKey = (pubkey = '', ids: readonly string[] = [], consent: string | null = null) =>
  ['dm', 'previews', pubkey, ids.join(','), consent] as const;

const PREVIEWS_STALE_MS = 60_000;
const NO_PREVIEWS: ReadonlyMap<string, string> = new Map();

/**
 * Old-style conversations with people whom the account knows; strangers could otherwise fill the device. Set
 * `decryptPreviews` when the user is viewing the list: they may then be asked whether an external signer should decrypt
 * the messages.
 */
export function useNip04Conversations({ decryptPreviews = false } = {}): Nip04Conversations {
  const account = useDmAccount();
  const self = account?.self;
  const { isLoading: arePeersLoading, knownPeers } = useKnownPeers();
  const mutes = useMuteList();
  const peers = knownPeers.join();
  const floors = useMemo(() => storedFloors(self, peers.split(',')), [self, peers]);
  const stored = useLegacyMessages(account, arePeersLoading ? undefined : { from: knownPeers, floors });
  useEffect(() => {
    if (stored.isPulled) markDmSynced('nip04', self);
  }, [stored.isPulled, self]);

  const conversations = self && mutes.ready ? legacyConversations(stored.events, self, mutes.mutedPubkeys) : [];
  const isFirstVisit = stored.isPulling && stored.events.length === 0 && !isDmSynced('nip04', self);
  return {
    conversations,
    previews: usePreviews(decryptPreviews ? account : undefined, conversations),
    events: stored.events,
    isLoading: arePeersLoading || !mutes.ready || stored.isLoading || isFirstVisit,
    loadMore: stored.loadOlder,
    hasMore: stored.hasMore,
    isLoadingMore: stored.isLoadingOlder,
  };
}

/** One floor per relay. A relay that didn't answer keeps its floor, and is asked for everything since then. */
const storedFloors = (self: Dm17Context['self'] | undefined, peers: readonly string[]): PullFloors => ({
  read: (relay) => self && readNip04PullFloor(self, [relay], peers),
  write: (relay, secs) => self && writeNip04PullFloor(self, [relay], peers, secs),
});

function usePreviews(
  reader: Dm17Context | undefined,
  conversations: readonly Nip04ConversationSummary[],
): ReadonlyMap<string, string> {
  const { consent } = useDecryptConsent();
  const latest = conversations.map((conversation) => conversation.latest);
  const { data } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: legacyPreviewsKey(
      reader?.self,
      latest.map(({ id }) => id),
      consent,
    ),
    queryFn: reader?.signer.nip04 && latest.length > 0 ? () => decryptPreviews(reader, latest) : skipToken,
    staleTime: PREVIEWS_STALE_MS,
    placeholderData: (before, query) => (query?.queryKey[2] === reader?.self ? before : undefined),
  });
  if (!data) return NO_PREVIEWS;
  return new Map(
    conversations.flatMap(({ latest: { id }, peer }) => (data[id] === undefined ? [] : [[peer, data[id]]])),
  );
}

async function decryptPreviews(reader: Dm17Context, latest: readonly Rumor[]): Promise<Record<string, string>> {
  const texts: Record<string, string> = {};
  await decryptLegacyUnasked(reader, latest, (id, text) => {
    texts[id] = text;
  });
  return texts;
}
