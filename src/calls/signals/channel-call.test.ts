import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { channelCallPeople } from './channel-call.ts';
import type { OtherTransportMember, VoicePresent } from './presence.ts';

const [ana, bo, newcomer, invented] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(64)) as [
  Pubkey,
  Pubkey,
  Pubkey,
  Pubkey,
];
const roster = {
  present: [ana, newcomer, invented].map((author) => ({ author, hand: true }) as VoicePresent),
  otherTransport: [bo, invented].map((author) => ({ author }) as OtherTransportMember),
  claims: new Map(),
};
const nobody: ReadonlySet<Pubkey> = new Set();

test.each([
  ['outside the call: members', undefined, [ana, bo], 1],
  ['while joining: members', { voiceRoomPubkeys: undefined }, [ana, bo], 1],
  ['in the call: everybody in the media room', { voiceRoomPubkeys: [ana, newcomer] }, [ana, newcomer, bo], 2],
])('channelCallPeople lists, %s', (_, inRoom, participants, sfu) => {
  const activity = inRoom && { mutedPubkeys: nobody, streamingPubkeys: nobody, ...inRoom };
  const call = channelCallPeople(roster, [ana, bo], activity);
  expect(call).toMatchObject({ participants, sfu, p2p: 1 });
  expect(call.raised.has(newcomer)).toBe(true);
});
