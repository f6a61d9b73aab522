import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { describe, expect, test } from 'vitest';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayClient } from '#src/core/contracts/relay.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveChannelStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { CommunityMetadata, OpenedRumorRow } from '#src/community/protocol/types.ts';
import { openChatBatch } from '#src/community/sync/opening/open-chat-batch.ts';
import { communityDurationLabel, formatDisappearingDuration, formatTimeLeft } from './duration-texts.ts';
import { disappearTimerOf, expiresAtFor, isExpired, messageExpirationSeconds } from './expiration.ts';
import { sendCommunityTimerChange } from '#src/community/sync/send/send-community-timer-change.ts';
import { communityTimerNoticeText, dmTimerNoticeText } from './timer-notices.ts';

const [HOUR, DAY] = [3_600, 86_400];

test.each([
  [0, 'off', 'off'],
  [0.5, '', ''],
  [7 * DAY, '1 week', '1 week'],
  [14 * DAY, '2 weeks', '2 weeks'],
  [28 * DAY, '4 weeks', '4 weeks'],
  [30 * DAY, '4 weeks 2 days', '30 days'],
  [DAY + HOUR + 61, '1 day 1 hour', '1 day 1 hour'],
])('%d seconds read %j, in a community %j', (seconds, inPrivate, inCommunity) => {
  expect(formatDisappearingDuration(seconds)).toBe(inPrivate);
  expect(communityDurationLabel(seconds)).toBe(inCommunity);
});

test.each([
  [DAY, '1d'],
  [DAY - 1, '24h'],
  [HOUR + 1, '2h'],
  [61, '2m'],
  [59, '59s'],
  [-5, '0s'],
])('%d seconds before the end a message says %j', (left, text) =>
  expect(formatTimeLeft(1_000 + left, 1_000)).toBe(text),
);

test('notices name the person and the duration', () => {
  expect(dmTimerNoticeText(30 * DAY, false, 'Ana')).toBe('Ana set disappearing messages to 4 weeks 2 days.');
  expect(communityTimerNoticeText(30 * DAY, true, '')).toBe('You set disappearing messages to 30 days.');
  expect(communityTimerNoticeText(0, false, 'Ana')).toBe('Ana turned off disappearing messages.');
});

describe('when messages expire', () => {
  test.each([
    [0.5, 0],
    [-1, 0],
    ['60', 0],
    [3_600.9, 3_600],
  ])('a community lifetime of %j is %d seconds', (message_expiration, seconds) => {
    const metadata: CommunityMetadata = { name: '', relays: [], message_expiration };
    expect(messageExpirationSeconds(metadata)).toBe(seconds);
  });

  test.each([
    [9, 60, 61],
    [9, 0, undefined],
    [5, 60, undefined],
    [1740, 60, undefined],
  ])('a message of kind %d with %d seconds to live expires at %s', (kind, lifetime, expiresAt) =>
    expect(expiresAtFor(kind, 1_999, lifetime)).toBe(expiresAt),
  );

  test.each([
    ['10', true, 10],
    ['11', false, 11],
    ['soon', false, undefined],
    ['', false, undefined],
  ])('the tag value %j at the tenth second', (value, expired, timer) => {
    expect(isExpired([['expiration', value]], 10)).toBe(expired);
    expect(disappearTimerOf({ tags: [['timer', value]] })).toBe(timer);
  });
});

test('a new lifetime is announced in each channel, on this device before any relay has answered', async () => {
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
