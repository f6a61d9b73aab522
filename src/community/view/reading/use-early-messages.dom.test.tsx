import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowMs, steadyMs } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { communityRekeyScope } from '#src/core/names/wire-scopes.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { isBootSettled } from '#src/core/sync/boot-settled.ts';
import { coverPage, useIsPageCovered } from '#src/core/sync/page-cover.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { REKEY_KIND } from '#src/community/protocol/kinds.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { channelFromKeys } from '#src/community/sync/channels/build-channel-list.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { subscribeChannelRumors } from '#src/community/sync/store/live-rows.ts';
import { noteKeyCheck } from '#src/community/sync/wire/check-keys.ts';
import { nextKeyStreams } from '#src/community/sync/wire/gather-wire-planes.ts';
import { writeInChannel } from '#src/community/sync/wire/write-in-channel.fixture.ts';
import { useEarlyMessages } from './use-early-messages.ts';

test('a new device shows messages under replaced keys only after the check for new keys', async () => {
  const owner = newMember();
  const relay = await openScreenRelay({ login: 'streams' });
  const { community, generalChannelId } = freshCommunity('Harbour', owner.pubkey, [relay.url]);
  const channelId = bytesToHex(generalChannelId) as ChannelId;
  const tags = [['scope', ROOT_SCOPE_HEX]];
  const rumor = buildStreamRumor({ kind: REKEY_KIND, content: '', tags, pubkey: owner.pubkey, ms: nowMs() });
  const [nextKeys] = nextKeyStreams(community);
  relay.add(await wrapGuestbookRumor(rumor, nextKeys!, new SecretKeySigner(owner.sk)));
  relay.add(await writeInChannel(channelFromKeys(community, channelId), 'from somebody locked out', newMember()));

  const shown: string[] = [];
  subscribeChannelRumors(channelId, (rows) => shown.push(...rows.map(({ content }) => content)));
  let isCovered = false;
  function Page(): null {
    isCovered = useIsPageCovered();
    useEarlyMessages(community, channelId);
    return null;
  }
  coverPage();
  const close = showScreen(<Page />);
  await vi.waitFor(() => expect(isCovered).toBe(true));
  // The page has to be complete to follow the new keys.
  await vi.waitFor(() => expect(isCovered).toBe(false), 5_000);
  expect(isBootSettled()).toBe(true);
  expect(shown).toEqual([]);
  noteKeyCheck(community.idHex, communityRekeyScope(community.idHex), steadyMs());
  await vi.waitFor(() => expect(shown).toEqual(['from somebody locked out']), 5_000);
  close();
});
