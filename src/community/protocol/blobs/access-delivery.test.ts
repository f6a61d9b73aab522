import { expect, test } from 'vitest';
import type { EventId } from '#src/core/contracts/ids.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { PLAIN_SEAL_KIND } from '../kinds.ts';
import type { Hex64, PlainRumor } from '../types.ts';
import { buildAccessDeliveries, deliveredTo, parseAccessDelivery } from './access-delivery.ts';
import { recipientLocator } from './key-blobs.ts';
import { rekeyContent } from './rekey-content.ts';

const scopeIdHex = 'ab'.repeat(32) as Hex64;
const deliverer = newMember().pubkey;
const members = Array.from({ length: 100 }, () => newMember().pubkey);
const certs = new Map(members.map((member) => [member, 'cd'.repeat(64)]));
const key = { scopeIdHex, epoch: 3n, timeSecs: 1_700_000_000, writer: members[0]!, certs, isMint: true };
const blobs = members.map((member) => ({
  locator: recipientLocator(deliverer, member, scopeIdHex, key.epoch),
  wrapped: 'sealed',
}));
const opened = buildAccessDeliveries(deliverer, key, members, blobs).map(
  ({ content, created_at: createdAt, id, kind, tags }): PlainRumor => {
    return { rumorId: id as EventId, author: deliverer, kind, content, tags, createdAt, ms: createdAt * 1_000 };
  },
);

test('each member’s key and certificate are in the same part of the delivery', () => {
  const parts = opened.map((rumor) => parseAccessDelivery(rumor)!);
  expect(parts.map(({ mint }) => mint)).toEqual([1, 2, 3].map((part) => [part, 3]));
  for (const member of members) {
    const own = parts.filter((part) => deliveredTo([part])(member));
    expect(own).toHaveLength(1);
    expect(own[0]?.certs.some(([certified]) => certified === member)).toBe(true);
  }
});

const [first] = opened as [PlainRumor];
const retagged = (name: string, ...values: readonly string[]): Partial<PlainRumor> => ({
  tags: [...first.tags.filter(([tag]) => tag !== name), ...values.map((value) => [name, value])],
});

test.each<[string, Partial<PlainRumor>]>([
  ['an unencrypted seal', { sealKind: PLAIN_SEAL_KIND }],
  ['two scopes', retagged('scope', scopeIdHex, 'ef'.repeat(32))],
  ['a rumor without a delivery tag', retagged('delivery')],
  ['a negative epoch', retagged('newepoch', '-1')],
  ['an invalid writer key', retagged('writer', 'somebody')],
  ['too many key blobs', { content: rekeyContent([...blobs, ...blobs]) }],
])('parseAccessDelivery returns undefined for %s', (_, change) => {
  expect(parseAccessDelivery({ ...first, ...change })).toBeUndefined();
});
