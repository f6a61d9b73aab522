import 'fake-indexeddb/auto';
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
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
import { buildControlEditionRumor } from '#src/community/protocol/editions/build-control-edition.ts';
import { entityIdsOf } from '#src/community/protocol/editions/entity-ids-of.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { buildSnapshotRumors } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import { APP_STATE_KIND, EDITION } from '#src/community/protocol/kinds.ts';
import { DEFAULT_EVERYONE_PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { serializeEveryone } from '#src/community/protocol/roster/role-content.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { appendWriterEntry } from '#src/community/protocol/writers/change-writer-log.ts';
import { serializeWriterLog } from '#src/community/protocol/writers/writer-log-content.ts';
import { emptyWriterLog } from '#src/community/protocol/writers/writer-log.ts';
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
const guest = newMember();

/** Opens the app in the community's first channel. */
async function openApp(community: Community, channelId: ChannelId) {
  const app: { queryClient?: QueryClient; sync?: MiniAppSync } = {};
  const scope = { kind: 'tavrine', community, channel: { idHex: channelId } } as const;
  function App() {
    app.queryClient = useQueryClient();
    return (
      <AppSync scope={scope} sessionId={SESSION}>
        {(next) => {
          app.sync = next;
          return null;
        }}
      </AppSync>
    );
  }
  await loadPageParts();
  const { close } = openDevice({ member: guest, community, children: <App /> });
  return Object.assign(app, { close, payloads: () => app.sync?.stateUpdates.map(({ payload }) => payload) });
}

test('the updates of a removed member are withdrawn from the app', async () => {
  const [owner, puppet] = [newMember(), newMember()];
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

  const app = await openApp(founded, channelId);
  const seen = () => [app.payloads(), app.sync?.withdrawals];
  await vi.waitFor(() => expect(seen()).toEqual([[1, 2], 0]), SOON);
  const current = joinMaterialFromCommunity(community, { relays: community.relays });
  const entries = [{ community_id: community.idHex, current, added_at: 1 }];
  app.queryClient?.setQueryData(communityListKey(guest.pubkey), { list: { entries, tombstones: [] } });
  await vi.waitFor(() => expect(seen()).toEqual([[1], 1]), SOON);
  app.close();
});

test('in a channel with restricted writers, app updates of other users are ignored', async () => {
  const [owner, stranger] = [newMember(), newMember()];
  const relay = await openScreenRelay();
  const { community, generalChannelId } = freshCommunity('Harbour', owner.pubkey, [relay.url]);
  const channelId = bytesToHex(generalChannelId) as ChannelId;
  const signer = new SecretKeySigner(owner.sk);
  const atSecs = nowSeconds() - 3_000;
  const fields = { version: 1, actorPubkey: owner.pubkey, createdAtSecs: atSecs };
  const ids = entityIdsOf(community.id);
  const write = (vsk: string, entity: string, content: string) =>
    buildControlEditionRumor({
      ...fields,
      version: 1n,
      binding: ids.binding,
      vsk,
      entityId: hexToBytes(entity),
      content,
    });
  const spell = { kind: 'writer', epoch: 1, pk: newMember().pubkey, root: 0, by: owner.pubkey } as const;
  const log = appendWriterEntry(emptyWriterLog(channelId), atSecs * 1_000, spell)!;
  const editions = [
    write(EDITION.role, ids.everyone, serializeEveryone(DEFAULT_EVERYONE_PERMISSIONS)),
    write(EDITION.writerLog, ids.writers(channelId), serializeWriterLog(log)),
    buildChannelEdition(generalChannelId, { name: 'news', private: false }, fields),
  ];
  for (const edition of editions) {
    relay.add(await wrapControlEdition(edition, controlWriteKey(community), signer));
  }
  for (const [payload, { pubkey, sk }] of [stranger, owner].entries()) {
    const tags = [...channelBindingTags(channelId, 0n), ...stateTags(SESSION, {})];
    const move = { kind: APP_STATE_KIND, content: `${payload}`, tags, pubkey, ms: Date.now() + payload };
    const stream = deriveChannelStreamKey(community.root, generalChannelId, 0n);
    relay.add(await wrapGuestbookRumor(buildStreamRumor(move), stream, new SecretKeySigner(sk)));
  }
  const app = await openApp(community, channelId);
  await vi.waitFor(() => expect(app.payloads()).toEqual([1]), SOON);
  app.close();
});
