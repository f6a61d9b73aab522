import { expect, test } from 'vitest';
import { ChannelFixture, newMember } from '../channel.fixture.ts';
import { channelCandidates } from './channel-candidates.ts';
import type { WireChannelInput } from './types.ts';

test.each([
  ['received right after its key was replaced notifies', 5, 1],
  ['received long after its key was replaced does not notify', 120, 0],
])('a message %s', async (_, secsAfter, count) => {
  const general = new ChannelFixture();
  const endSecs = 1_700_000_000;
  const row = await general.row('You there', { from: newMember(), at: endSecs, tags: [['p', general.member.pubkey]] });
  const streams = [{ ...general.stream(0n), retiredAt: endSecs }, general.stream(1n)];
  const { communityIdHex } = general;
  const input = {
    communityIdHex,
    channel: { ...general.channel(), streams },
    banned: new Set(),
    mentionEveryoneAuthors: new Set(),
  };
  const nowMs = (endSecs + secsAfter) * 1_000;
  const found = channelCandidates([row], input as unknown as WireChannelInput, general.member.pubkey, nowMs);
  expect(found).toHaveLength(count);
});
