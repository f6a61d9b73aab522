// Runs in a page with a signed-in user, and gives tests the functions that the UI calls, with the permissions of that
// user.
import { QueryClientProvider } from '@tanstack/react-query';
import { useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { useGuestbookModeration } from '#src/community/admin/guestbook/use-guestbook-moderation.ts';
import { useGuestbookMembers } from '#src/community/admin/guestbook/guestbook-members.ts';
import { useChannelRekey } from '#src/community/admin/keys/use-channel-rekey.ts';
import { useCommunityMetadata } from '#src/community/admin/metadata/use-community-metadata.ts';
import { useRankedRoles } from '#src/community/admin/roles/use-ranked-roles.ts';
import { useRoles } from '#src/community/admin/roles/use-roles.ts';
import { useModeration } from '#src/community/moderation/actions/use-moderation.ts';
import { buildControlEditionRumor } from '#src/community/protocol/editions/build-control-edition.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Community, ControlState, Hex64 } from '#src/community/protocol/types.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { isServed } from '#src/community/sync/rekey/adopt-root.ts';
import {
  channelRekeyNotes,
  latestChannelRekey,
  onChannelRekeyNotes,
} from '#src/community/sync/rekey/channel-rekey-notes.ts';
import { findPresentRotation } from '#src/community/sync/rekey/refound-community.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { useSavedCommunityEntries } from '#src/community/sync/list/use-community-entries.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import { NostrProvider, useNostr } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { QUERY_CLIENT } from '#src/layout/query-client.ts';
import { startWithPage } from '#src/shell/ui/parts/page-wave.ts';
import { hexToBytes } from '@noble/hashes/utils.js';

const NO_POSTS = new Map();
const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };

function useTools(communityId: string) {
  const community = useCommunity(communityId);
  const { data: state } = useControlState(community);
  const { nostr: pool } = useNostr();
  const { user } = useCurrentUser();
  const tools = {
    state: state as ControlState,
    community: community as Community,
    ranked: useRankedRoles(community),
    roles: useRoles(community),
    metadata: useCommunityMetadata(community),
    guestbook: useGuestbookModeration(community),
    moderation: useModeration(community, []),
    keys: useChannelRekey(community),
    /** The names of the communities in the account's published list. */
    listed: useSavedCommunityEntries().map(({ current }) => current.name),
    members: useGuestbookMembers(community, NO_POSTS).members,
    /** Which of `pubkeys` received the current root. `undefined` while its announcement can't be read. */
    holdersAmong: async (pubkeys: readonly Pubkey[]) => {
      const rotation = community && (await findPresentRotation(pool, community));
      return rotation && pubkeys.filter((pubkey) => isServed(rotation, pubkey));
    },
    /** Resolves when this tab starts to change the key of a private channel, and the device has stored the new key. */
    channelRekeyNoted: () =>
      new Promise<unknown>((resolve) => {
        const release = onChannelRekeyNotes(() => {
          const [note] = community && user ? channelRekeyNotes(user.pubkey, community.idHex) : [];
          if (!note) return;
          release();
          resolve(latestChannelRekey(note));
        });
      }),
    /** Signs and publishes any control entry, without the UI's checks. */
    forge: async (vsk: string, entity: Hex64, content: string) => {
      if (!community || !state || !user) throw new Error('Not ready.');
      const fields = nextEditionFields(state, community.id, user.pubkey, entity);
      const rumor = buildControlEditionRumor({ ...fields, vsk, entityId: hexToBytes(entity), content });
      await publishControlEdition(pool, community, user.signer, rumor);
    },
  };
  return community && state ? tools : undefined;
}

export type MemberTools = NonNullable<ReturnType<typeof useTools>>;

/** Resolves when the page has loaded completely. Until then, it postpones background work. */
export const pageIsWhole = (): Promise<void> =>
  new Promise((resolve) => {
    startWithPage(
      async () => {},
      () => {
        resolve();
        return () => {};
      },
    );
  });

/** Returns a function that gives the current tools, or `undefined` while the community is loading. */
export function startMemberTools(communityId: string): () => MemberTools | undefined {
  let current: MemberTools | undefined;
  function Tools(): null {
    const tools = useTools(communityId);
    useEffect(() => {
      current = tools;
    });
    return null;
  }
  createRoot(document.createElement('div')).render(
    <QueryClientProvider client={QUERY_CLIENT}>
      <AppContext value={settingsOf()}>
        <EventStoreProvider>
          <NostrProvider relaySets={relaySets}>
            <Tools />
          </NostrProvider>
        </EventStoreProvider>
      </AppContext>
    </QueryClientProvider>,
  );
  return () => current;
}
