import { expect, test } from 'vitest';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { buildServerProfileLabel, newestServerProfileLabel, type ServerProfileFields } from './server-profile-label.ts';

const ana = 'a'.repeat(64) as Pubkey;
const ben = 'b'.repeat(64);
const relay = 'wss://one.example';

const labelEvent = (profile: ServerProfileFields, fields: Partial<Rumor> = {}): Rumor => ({
  id: 'e',
  pubkey: ana,
  kind: 1_985,
  created_at: 1,
  content: '',
  tags: buildServerProfileLabel(ana, relay, profile).tags,
  ...fields,
});
const read = (...events: readonly Rumor[]) => newestServerProfileLabel(events, ana, relay);

test('a server profile label is read as it was built, without blank fields and invalid colours', () => {
  const { label } = buildServerProfileLabel(ana, relay, { nickname: ' Ana ', label: ' ', color: '#12345' });
  expect(label).toEqual({ relay, nickname: 'Ana' });
  expect(read(labelEvent({ nickname: ' Ana ', label: ' ', color: '#12345' }))).toEqual(label);
  expect(read(labelEvent({ color: '#0aF' }))).toEqual({ relay, color: '#0aF' });
});

test.each([
  ['by another author', { pubkey: ben }],
  ['about another server', { tags: buildServerProfileLabel(ana, 'wss://two.example', { nickname: 'Ana' }).tags }],
  ['without a user', { tags: labelEvent({ nickname: 'Ana' }).tags.filter(([name]) => name !== 'p') }],
])('newestServerProfileLabel ignores a label %s', (_, fields) =>
  expect(read(labelEvent({ nickname: 'Ana' }, fields))).toBeUndefined(),
);

test('newestServerProfileLabel returns undefined once the nickname is cleared', () => {
  const [set, cleared] = [labelEvent({ nickname: 'Ana' }), labelEvent({}, { id: 'f', created_at: 2 })];
  expect(read(set, cleared)).toBeUndefined();
});
