import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { act, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { nowMs, nowSeconds, sleep } from '#src/core/clock.ts';
import { communityGuestbookScope } from '#src/core/names/wire-scopes.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { buildJoinRumor, buildSnapshotRumors } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { withNewRoot } from '#src/community/sync/rekey/with-new-root.ts';
import { recordSightings, sightingsReady } from '#src/community/sync/store/sightings/sightings.ts';
import { ingestPlaneRumors } from '#src/community/sync/store/store-rumors.ts';
import { rulesOfChannel } from './rules-of-channel.ts';
import { useChannelRules, useGuestbookRules } from './use-channel-rules.ts';
import { useExpectedMembers } from './use-expected-members.ts';

test('before the member list is loaded, old messages are shown only by authors seen on this device', async () => {
  const [owner, ann, stranger] = [newMember(), newMember(), newMember()];
  const root = { key: randomKey32(), epoch: 1n, refounder: owner.pubkey };
  const community = withNewRoot(freshCommunity('Harbour', owner.pubkey, []).community, root, nowSeconds());
  const general = 'cd'.repeat(32) as ChannelId;
  await sightingsReady();
  recordSightings(community.idHex, general, [[ann.pubkey, 1_000]]);
  let standings: unknown;
  function Channel({ isLoaded }: { readonly isLoaded: boolean }) {
    const guestbook = { timeouts: new Map(), expected: useExpectedMembers(community, isLoaded), nowMs: 0 };
    const { standing } = rulesOfChannel(community, undefined, general, guestbook, undefined);
    standings = [ann, stranger].map(({ pubkey: author }) => standing?.({ author, createdAt: 1, epoch: 0n }));
    return null;
  }
  const screen = createRoot(document.createElement('div'));
  act(() => screen.render(<Channel isLoaded={false} />));
  expect(standings).toEqual(['counts', 'awaited']);
  // If there is no complete list, nobody counts as a stranger.
  act(() => screen.render(<Channel isLoaded />));
  expect(standings).toEqual(['counts', 'counts']);
  act(() => screen.unmount());
});

test('while the member list of new keys is missing, no additional messages by strangers are shown', async () => {
  const [owner, ann, stranger] = [newMember(), newMember(), newMember()];
  signIn(owner);
  markBootSettled();
  const signer = new SecretKeySigner(owner.sk);
  const rootOf = (epoch: bigint) => ({
    key: randomKey32(),
    controlRoot: randomKey32(),
    epoch,
    refounder: owner.pubkey,
  });
  const { community: founded, generalChannelId } = freshCommunity('Harbour', owner.pubkey, []);
  const listed = withNewRoot(founded, rootOf(1n), nowSeconds() - 60);
  const fields = { version: 1, actorPubkey: owner.pubkey, createdAtSecs: nowSeconds() - 60 };
  const edition = buildChannelEdition(generalChannelId, { name: 'general', private: false }, fields);
  for (const control of [founded, listed].map(controlWriteKey)) {
    const wrap = await wrapControlEdition(edition, control, signer);
    await ingestPlaneRumors(listed.idHex, [openStreamRumor(wrap, control)], 'control');
  }
  const welcome = currentGuestbookStreamKey(founded);
  const join = buildJoinRumor(ann.pubkey, nowMs() - 90_000);
  const joinWrap = await wrapGuestbookRumor(join, welcome, new SecretKeySigner(ann.sk));
  await ingestPlaneRumors(listed.idHex, [openStreamRumor(joinWrap, welcome)], 'guestbook');
  const guestbook = currentGuestbookStreamKey(listed);
  const [list] = buildSnapshotRumors(owner.pubkey, [owner.pubkey, ann.pubkey], 'ab'.repeat(32), nowMs() - 50_000);
  const listWrap = await wrapGuestbookRumor(list!, guestbook, signer);

  const general = bytesToHex(generalChannelId) as ChannelId;
  const shown: string[] = [];
  let isLoaded = false;
  let change: ((community: Community) => void) | undefined;
  function Channel(): null {
    const [community, setCommunity] = useState(founded);
    change = setCommunity;
    isLoaded = useGuestbookRules(community).history !== undefined;
    const { standing } = useChannelRules(community, [])(general);
    const standings = [ann, stranger].map(({ pubkey: author }) => standing?.({ author, createdAt: 1, epoch: 0n }));
    const entry = `${community.rootEpoch}: ${standings.join()}`;
    if (entry !== shown.at(-1)) shown.push(entry);
    return null;
  }
  const close = showScreen(<Channel />);
  await vi.waitFor(() => expect(isLoaded).toBe(true), { timeout: 10_000 });
  change?.(listed);
  await sleep(500);
  expect(shown.filter((entry) => entry.startsWith('1'))).toEqual(['1: counts,awaited']);
  await ingestPlaneRumors(listed.idHex, [openStreamRumor(listWrap, guestbook)], 'guestbook');
  announceWireScopes([communityGuestbookScope(listed.idHex)]);
  await vi.waitFor(() => expect(shown.at(-1)).toBe('1: counts,doubtful'), { timeout: 10_000 });
  change?.(withNewRoot(listed, rootOf(2n), nowSeconds()));
  await sleep(500);
  expect(shown.filter((entry) => entry.startsWith('2'))).toEqual(['2: counts,doubtful']);
  close();
});
