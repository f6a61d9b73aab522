import { expect, test } from 'vitest';
import { publicKeyOf } from '#src/core/relay/signature-engine.ts';
import { randomKey32 } from '../keys/key-info.ts';
import { recipientLocator } from './key-blobs.ts';
import { recipientsOf } from './recipients.ts';

const newMember = () => publicKeyOf(randomKey32());
const scopeHex = 'ab'.repeat(32);

test('recipientsOf finds the members who received a key, for each sender and epoch', () => {
  const [owner, moderator] = [newMember(), newMember()];
  const members = Array.from({ length: 1_100 }, newMember);
  const handed = (sender: typeof owner, epoch: bigint, to: typeof members) => ({
    sender,
    scopeHex,
    epoch,
    blobs: to.map((member) => ({ locator: recipientLocator(sender, member, scopeHex, epoch).toUpperCase() })),
  });
  const first = handed(owner, 1n, members.slice(0, 10));
  expect(members.filter(recipientsOf([first]))).toEqual(members.slice(0, 10));
  const late = newMember();
  const all = recipientsOf([first, handed(owner, 2n, members.slice(20, 25)), handed(moderator, 1n, [late])]);
  expect([...members, late].filter(all)).toEqual([...members.slice(0, 10), ...members.slice(20, 25), late]);
  expect([...members, late].filter(recipientsOf([handed(owner, 2n, [late])]))).toEqual([late]);
});
