import 'fake-indexeddb/auto';
import { beforeEach, expect, test, vi } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { clearFoldCache } from '#src/core/store/fold-cache.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { TestRelay } from '../../../../test/network/relay.ts';
import { newMember } from '../channel.fixture.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { showScreen, signIn } from './signed-in-screen.fixture.tsx';
import { useCommunityChannels } from './use-community-channels.ts';
import { controlWriteKey, wrapControlEdition } from './wrap-control-edition.ts';

const owner = newMember();
let relay: TestRelay;

beforeEach(async () => {
  relay = await openScreenRelay();
  signIn(owner);
});

test('a community shows what its relay has, and opens without one the next time', async () => {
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

  // The next visit, in a new page.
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
