import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { useEffect } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { channelFromKeys } from '#src/community/sync/channels/build-channel-list.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { secretStreamKeys } from '#src/community/sync/channels/living-streams.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { useStreamAuthFor } from './use-stream-auth-for.ts';

test('the open channel is loaded before the streams of 200 other channels log in', async () => {
  const relay = await openScreenRelay({ login: 'streams' });
  signIn(newMember());
  const { community } = freshCommunity('Harbour', newMember().pubkey, [relay.url]);
  const channels = Array.from({ length: 200 }, () =>
    channelFromKeys(community, bytesToHex(randomKey32()) as ChannelId),
  );
  const open = channels.at(-1)!;
  const countLogins = () => relay.received.filter(([type]) => type === 'AUTH').length;
  let loginsBefore: number | undefined;
  function Screen() {
    const { nostr } = useNostr();
    useStreamAuthFor(community, open);
    useEffect(() => {
      registerStreamAuthKeys(channels.flatMap(secretStreamKeys), community.relays);
      const authors = secretStreamKeys(open).map(({ pk }) => pk);
      void nostr
        .relay(relay.url)
        .query([{ kinds: [1059], authors }])
        .then(() => (loginsBefore ??= countLogins()));
    }, [nostr]);
    return null;
  }
  onTestFinished(showScreen(<Screen />));
  await vi.waitFor(() => expect(loginsBefore).toBeLessThan(10));
  await vi.waitFor(() => expect(countLogins()).toBeGreaterThan(200));
});
