import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { RELAY_SETTINGS, selfStateRelays } from '#src/core/config/account-relays.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { DM_CONVERSATIONS_SYNC_KEY } from '#src/core/names/query-keys.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { useKnownPeers } from '#src/accounts/lists/follows/use-known-peers.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSettingsKeys } from '#src/accounts/settings/keys/use-settings-keys.ts';
import { useDelayedJob } from '#src/accounts/settings/sync/delayed-job.ts';
import { useIsSettingsSyncOn } from '#src/accounts/settings/sync/use-is-settings-sync-on.ts';
import { useDm17Conversations } from '../conversation/use-dm17-conversations.ts';
import { joinPeerKey, splitPeerKey } from '../conversation-key.ts';
import type { Nip04ConversationSummary } from '../legacy/types.ts';
import { useNip04Conversations } from '../legacy/use-nip04-conversations.ts';
import { arrivalTimeOf } from '../protocol/rumor.ts';
import type { Dm17ConversationRow } from '../types.ts';
import type { DmIndexEntry } from './index-entries.ts';
import { ingestDmConversationIndex, onDmIndexBucketsChanged } from './merged-index.ts';
import { syncDmIndex } from './sync-index.ts';

const FEED_DELAY_MS = 800;
const PUBLISH_DELAY_MS = 60_000;
/** The first retry is soon, because a new device needs the list and its relays may still be connecting. */
const FIRST_RETRY_DELAY_MS = 5_000;
const LONGEST_RETRY_DELAY_MS = 300_000;

/** Adds conversations with known people to the account's list. Requests from strangers are left out. */
export function useDmConversationIndexFeeder(): void {
  const pubkey = useCurrentUser().user?.pubkey;
  const dm17 = useDm17Conversations();
  const legacy = useNip04Conversations();
  const { isKnownConversation, isLoading: arePeersLoading } = useKnownPeers();
  const isReady = !dm17.isLoading && !arePeersLoading;
  const entries = isReady
    ? [...dm17.conversations.map(indexEntryOf), ...legacy.conversations.map(legacyIndexEntryOf)].filter(
        ({ key, mine }) => isKnownConversation(splitPeerKey(key), mine),
      )
    : [];
  const feeding = useDelayedJob(
    async () => pubkey && entries.length > 0 && ingestDmConversationIndex(pubkey, entries),
    { delayMs: FEED_DELAY_MS, failure: 'Failed to keep the list of conversations:' },
  );
  useEffect(() => {
    if (isReady) feeding.request();
  }, [feeding, isReady, dm17.conversations, legacy.events, entries.length]);
}

const indexEntryOf = ({ key, latest, mine }: Dm17ConversationRow): DmIndexEntry => ({
  key,
  latest: { createdAt: arrivalTimeOf(latest), id: latest.rumorId },
  mine,
});

const legacyIndexEntryOf = ({ latest, mine, peer }: Nip04ConversationSummary): DmIndexEntry => ({
  key: joinPeerKey([peer]),
  latest: { createdAt: latest.created_at, id: latest.id },
  mine,
});

/** Synchronises the list with the account's other devices. */
export function useDmConversationIndexSync(): void {
  const { nostr: pool } = useNostr();
  const { user } = useCurrentUser();
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const relaySettings = useSettings(RELAY_SETTINGS);
  const { keys } = useSettingsKeys();
  const relays = selfStateRelays(relaySettings, user?.pubkey).toSorted();
  const isOn = useIsSettingsSyncOn() && keys.keyring !== undefined && relays.length > 0;
  const queryKey = [...DM_CONVERSATIONS_SYNC_KEY, user?.pubkey, relays, keys.keyring?.id];
  // New documents from other devices invalidate this query.
  useQuery({
    queryKey,
    queryFn:
      isOn && user
        ? async () => {
            await syncDmIndex({ pool, store: await eventStore, user, keys, relays });
            return null;
          }
        : skipToken,
    staleTime: Infinity,
    retry: true,
    retryDelay: (failures) => Math.min(FIRST_RETRY_DELAY_MS * 4 ** failures, LONGEST_RETRY_DELAY_MS),
  });
  const publishing = useDelayedJob(() => queryClient.invalidateQueries({ queryKey: DM_CONVERSATIONS_SYNC_KEY }), {
    delayMs: PUBLISH_DELAY_MS,
    failure: 'Failed to sync DM conversation index:',
  });
  useEffect(
    () => onDmIndexBucketsChanged((pubkey) => pubkey === user?.pubkey && publishing.request()),
    [publishing, user?.pubkey],
  );
}
