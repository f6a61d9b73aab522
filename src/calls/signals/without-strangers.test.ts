import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { claimedAuthor, type OtherTransportMember, type VoicePresent } from './presence.ts';
import { withoutStrangers } from './without-strangers.ts';

const [ana, bo, stranger, guest] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(64)) as [
  Pubkey,
  Pubkey,
  Pubkey,
  Pubkey,
];

test('withoutStrangers removes strangers, and their claims to the connections of members', () => {
  const present = [
    [ana, 'one'],
    [stranger, 'one'],
    [guest, 'two'],
  ].map(([author, identity]) => ({ author, identity }) as VoicePresent);
  const otherTransport = [bo, stranger].map((author) => ({ author }) as OtherTransportMember);
  const claims = new Map([
    ['one', [stranger, ana]],
    ['two', [guest]],
    ['three', [stranger, guest]],
  ]);
  const known = withoutStrangers(
    { present, otherTransport, claims },
    {
      isMember: (pubkey) => pubkey === ana || pubkey === bo,
      isInRoom: (identity) => identity === 'one' || identity === 'two',
    },
  );
  expect(known.present.map(({ author }) => author)).toEqual([ana, guest]);
  expect(known.otherTransport.map(({ author }) => author)).toEqual([bo]);
  expect(['one', 'two', 'three'].map((identity) => claimedAuthor(known, identity))).toEqual([ana, guest, undefined]);
});
