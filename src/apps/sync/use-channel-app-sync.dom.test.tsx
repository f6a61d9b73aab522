import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { loadPageParts } from '#src/core/names/start-as.fixture.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { buildSnapshotRumors } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { APP_STATE_KIND } from '#src/community/protocol/kinds.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { withNewRoot } from '#src/community/sync/rekey/with-new-root.ts';
import { openDevice } from '#src/community/view/member-device.fixture.tsx';
import type { MiniAppSync } from '../types.ts';
import { AppSync } from './app-sync.tsx';
import { stateTags } from './state-update.ts';

const SESSION = 'A'.repeat(52);
const SOON = 10_000;

test('an app starts again without what somebody has done in it who was locked out', async () => {
  const [owner, guest, puppet] = [newMember(), newMember(), newMember()];
  const relay = await openScreenRelay();
  const { community: founded, generalChannelId } = freshCommunity('Harbour', owner.pubkey, [relay.url]);
  const root = { key: randomKey32(), controlRoot: randomKey32(), epoch: 1n, refounder: owner.pubkey };
  const community = withNewRoot(founded, root, nowSeconds() + 1);
  const signer = new SecretKeySigner(owner.sk);
  const fields = { version: 1, actorPubkey: owner.pubkey, createdAtSecs: nowSeconds() };
  const edition = buildChannelEdition(generalChannelId, { name: 'general', private: false }, fields);
  for (const keys of [founded, community]) {
    relay.add(await wrapControlEdition(edition, controlWriteKey(keys), signer));
  }
  const [list] = buildSnapshotRumors(owner.pubkey, [owner.pubkey, guest.pubkey], 'ab'.repeat(32), Date.now());
  relay.add(await wrapGuestbookRumor(list!, currentGuestbookStreamKey(community), signer));
  const channelId = bytesToHex(generalChannelId) as ChannelId;
  for (const { pubkey, sk } of [owner, puppet]) {
    const tags = [...channelBindingTags(channelId, 0n), ...stateTags(SESSION, {})];
    const move = { kind: APP_STATE_KIND, content: pubkey === owner.pubkey ? '1' : '2', tags, pubkey, ms: Date.now() };
    const stream = deriveChannelStreamKey(founded.root, generalChannelId, 0n);
    relay.add(await wrapGuestbookRumor(buildStreamRumor(move), stream, new SecretKeySigner(sk)));
  }

  let queryClient: QueryClient | undefined;
  let sync: MiniAppSync | undefined;
  const scope = { kind: 'tavrine', community: founded, channel: { idHex: channelId } } as const;
  function App() {
    queryClient = useQueryClient();
    return (
      <AppSync scope={scope} sessionId={SESSION}>
        {(next) => {
          sync = next;
          return null;
        }}
      </AppSync>
    );
  }
  await loadPageParts();
  const device = openDevice({ member: guest, community: founded, children: <App /> });
  const seen = () => [sync?.stateUpdates.map(({ payload }) => payload), sync?.withdrawals];
  await vi.waitFor(() => expect(seen()).toEqual([[1, 2], 0]), SOON);
  const current = joinMaterialFromCommunity(community, { relays: community.relays });
  const entries = [{ community_id: community.idHex, current, added_at: 1 }];
  queryClient?.setQueryData(communityListKey(guest.pubkey), { list: { entries, tombstones: [] } });
  await vi.waitFor(() => expect(seen()).toEqual([[1], 1]), SOON);
  device.close();
});
