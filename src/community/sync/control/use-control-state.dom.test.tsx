import 'fake-indexeddb/auto';
import { beforeEach, expect, test, vi } from 'vitest';
import { nowSeconds, sleep } from '#src/core/clock.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { clearFoldCache } from '#src/core/store/fold-cache.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { QueryClient } from '@tanstack/react-query';
import { communityControlScope } from '#src/core/names/wire-scopes.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import type { EditionFields } from '#src/community/protocol/editions/build-control-edition.ts';
import { decodeControlEdition } from '#src/community/protocol/editions/decode-control-edition.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { Community } from '#src/community/protocol/types.ts';
import type { TestRelay } from '../../../../test/network/relay.ts';
import { newMember } from '../channel.fixture.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { withNewRoot } from '../rekey/with-new-root.ts';
import { showScreen, signIn } from './signed-in-screen.fixture.tsx';
import { useCommunityChannels } from './use-community-channels.ts';
import { controlWriteKey, wrapControlEdition } from './wrap-control-edition.ts';

const owner = newMember();
let relay: TestRelay;

beforeEach(async () => {
  relay = await openScreenRelay();
  signIn(owner);
});

test('a community shows the channels from its relay, and the stored ones while the relay is down', async () => {
  const { community } = freshCommunity('Harbour', owner.pubkey, [relay.url]);
  const addChannel = async (name: string) => {
    const rumor = buildChannelEdition(
      randomKey32(),
      { name, private: false },
      { version: 1, actorPubkey: owner.pubkey, createdAtSecs: nowSeconds() },
    );
    relay.add(await wrapControlEdition(rumor, controlWriteKey(community), new SecretKeySigner(owner.sk)));
  };
  let shown: string[] = [];
  function Channels() {
    shown = useCommunityChannels(community).map(({ name }) => name);
    return null;
  }
  await addChannel('general');
  const close = showScreen(<Channels />);
  await vi.waitFor(() => expect(shown).toEqual(['general']));
  close();

  // The next visit, with a newly loaded page.
  await runExitResets();
  clearFoldCache();
  relay.script({ down: true });
  shown = [];
  const closeAgain = showScreen(<Channels />);
  await vi.waitFor(() => expect(shown).toEqual(['general']));
  closeAgain();
  relay.script();
  await addChannel('harbour');
  const closeThird = showScreen(<Channels />);
  await vi.waitFor(() => expect(shown.toSorted()).toEqual(['general', 'harbour']));
  closeThird();
});

test('a second screen of a community sends no request right after the first one', async () => {
  const { community } = freshCommunity('Harbour', owner.pubkey, [relay.url]);
  const asked = () => relay.received.filter(([type]) => type === 'REQ').length;
  function Channels() {
    useCommunityChannels(community);
    return null;
  }
  const close = showScreen(<Channels />);
  await vi.waitFor(() => expect(asked()).toBe(1));
  await sleep(200);
  const closeOther = showScreen(<Channels />);
  await sleep(200);
  expect(asked()).toBe(1);
  closeOther();
  close();
});

test('an edition received under a new root while the screen was closed is shown when it reopens', async () => {
  const { community: founded } = freshCommunity('Harbour', owner.pubkey, [relay.url]);
  const { controlPk: _, controlRoot: __, ...keys } = founded;
  const root = randomKey32();
  const community = { ...keys, root, rootEpoch: 1n, heldRoots: [{ epoch: 1n, key: root }, ...keys.heldRoots] };
  const streamKey = controlWriteKey(community);
  const channel = async (name: string, ...[id, fields]: [Uint8Array, Partial<EditionFields>] | []) => {
    const own = { version: 1, actorPubkey: owner.pubkey, createdAtSecs: nowSeconds(), ...fields };
    const rumor = buildChannelEdition(id ?? randomKey32(), { name, private: false }, own);
    return wrapControlEdition(rumor, streamKey, new SecretKeySigner(owner.sk));
  };
  let shown: string[] = [];
  function Channels() {
    shown = useCommunityChannels(community).map(({ name }) => name);
    return null;
  }
  const queryClient = new QueryClient();
  const id = randomKey32();
  const first = await channel('general', id, {});
  relay.add(first);
  const close = showScreen(<Channels />, queryClient);
  await vi.waitFor(() => expect(shown).toEqual(['general']));
  close();

  relay.script({ down: true });
  const opened = openStreamRumor(first, streamKey);
  const renamed = await channel('quay', id, { version: 2, prevHash: decodeControlEdition(opened).selfHash });
  await ingestPlaneRumors(community.idHex, [openStreamRumor(renamed, streamKey)], 'control');
  announceWireScopes([communityControlScope(community.idHex)]);
  // No screen is open when the announcement arrives.
  await sleep(200);
  const closeAgain = showScreen(<Channels />, queryClient);
  await vi.waitFor(() => expect(shown).toEqual(['quay']));
  closeAgain();
});

test('editions under a former root are not shown while those of the new root are loading', async () => {
  const { community: founded } = freshCommunity('Harbour', owner.pubkey, [relay.url]);
  const root = { key: randomKey32(), controlRoot: randomKey32(), epoch: 1n, refounder: owner.pubkey };
  const renewed = withNewRoot(founded, root, nowSeconds());
  const id = randomKey32();
  const write = (name: string, keys: Community, fields: Partial<EditionFields> = {}) => {
    const own = { version: 1, actorPubkey: owner.pubkey, createdAtSecs: nowSeconds(), ...fields };
    const rumor = buildChannelEdition(id, { name, private: false }, own);
    return wrapControlEdition(rumor, controlWriteKey(keys), new SecretKeySigner(owner.sk));
  };
  const shown = new Set<string>();
  function Channels({ community }: { readonly community: Community }) {
    for (const { name } of useCommunityChannels(community)) shown.add(name);
    return null;
  }
  const first = await write('general', founded);
  relay.add(first);
  const close = showScreen(<Channels community={founded} />);
  await vi.waitFor(() => expect([...shown]).toEqual(['general']), 5_000);
  close();

  const oldKey = controlWriteKey(founded);
  const prevHash = decodeControlEdition(openStreamRumor(first, oldKey)).selfHash;
  const late = await write('changed by somebody locked out', founded, { version: 2, prevHash });
  await ingestPlaneRumors(founded.idHex, [openStreamRumor(late, oldKey)], 'control');
  relay.add(await write('quay', renewed));
  relay.script({ delayMs: 700 });
  const closeAgain = showScreen(<Channels community={renewed} />);
  await vi.waitFor(() => expect([...shown]).toEqual(['general', 'quay']), 5_000);
  closeAgain();
});

test('after a failed first read, a live entry does not replace the full read', async () => {
  const { community } = freshCommunity('Harbour', owner.pubkey, [relay.url]);
  const streamKey = controlWriteKey(community);
  const channel = (name: string) => {
    const own = { version: 1, actorPubkey: owner.pubkey, createdAtSecs: nowSeconds() };
    const rumor = buildChannelEdition(randomKey32(), { name, private: false }, own);
    return wrapControlEdition(rumor, streamKey, new SecretKeySigner(owner.sk));
  };
  let shown: string[] = [];
  let reconnect = () => {};
  function Channels() {
    shown = useCommunityChannels(community).map(({ name }) => name);
    const { nostr } = useNostr();
    reconnect = () => void nostr.relay(relay.url).query([{ kinds: [1], limit: 1 }]);
    return null;
  }
  relay.add(await channel('general'));
  relay.script({ down: true });
  const close = showScreen(<Channels />);
  await sleep(1_500);
  await ingestPlaneRumors(community.idHex, [openStreamRumor(await channel('quay'), streamKey)], 'control');
  announceWireScopes([communityControlScope(community.idHex)]);
  await vi.waitFor(() => expect(shown).toEqual(['quay']), 5_000);
  relay.script();
  reconnect();
  await vi.waitFor(() => expect(shown.toSorted()).toEqual(['general', 'quay']), 3_000);
  close();
});
