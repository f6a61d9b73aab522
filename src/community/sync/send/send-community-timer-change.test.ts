import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, test } from 'vitest';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayClient } from '#src/core/contracts/relay.ts';
import { disappearTimerOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { openChatBatch } from '../opening/open-chat-batch.ts';
import { sendCommunityTimerChange } from './send-community-timer-change.ts';

test('sendCommunityTimerChange stores the new lifetime in each channel before sending it', async () => {
  const sk = generateSecretKey();
  const signer = {
    signEvent: async (template: EventTemplate): Promise<NostrEvent> => {
      const { id, pubkey, sig } = finalizeEvent({ ...template }, sk);
      return { ...template, id, pubkey, sig };
    },
  };
  const channels = ['aa', 'bb'].map((byte) => {
    const current = { epoch: 3n, group: deriveChannelStreamKey(randomKey32(), randomKey32(), 3) };
    return { idHex: byte.repeat(32) as ChannelId, current, streams: [current] };
  });
  const stored: OpenedRumorRow[] = [];
  const sent: NostrEvent[] = [];
  const relay = {
    event: async (event: NostrEvent) => {
      expect(stored).toHaveLength(2);
      sent.push(event);
      throw new Error('offline');
    },
  } as unknown as RelayClient;
  await sendCommunityTimerChange(
    { relay: () => relay },
    { idHex: 'cc'.repeat(32) as CommunityId, relays: ['wss://a.example', 'wss://b.example'] as RelayUrl[] },
    channels,
    signer,
    getPublicKey(sk) as Pubkey,
    -5,
    async (_, rows) => stored.push(...rows),
  );
  expect(sent).toHaveLength(4);
  const opened = await Promise.all(channels.map((channel) => openChatBatch(sent, channel)));
  expect(opened.flat()).toEqual(stored);
  expect(stored.map(({ kind, tags }) => [kind, disappearTimerOf({ tags })])).toEqual([
    [1740, 0],
    [1740, 0],
  ]);
});
